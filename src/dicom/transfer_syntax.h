#pragma once

// Transfer syntaxes travel through the program as these constants of the UID registry.
enum : int {
    tsUnknown = 0x2000,
    tsImplicitLittle = 0x2001,
    tsExplicitLittle = 0x2002,
    tsExplicitBig = 0x2003,
    tsJpegBaseline = 0x2004,
    tsJpegLosslessSV1 = 0x2005,
    tsRLE = 0x2006,
    tsJpegExtended = 0x2007,
    tsJpegLossless = 0x200D,
    tsJpegLosslessHierarchical = 0x200E,
    tsJpegLSLossless = 0x201A,
    tsJpegLSNearLossless = 0x201B,
    tsJpeg2000Lossless = 0x201C,
    tsJpeg2000 = 0x201D,
};

constexpr bool IsNativeSyntax(int syntax)
{
    return syntax == tsImplicitLittle || syntax == tsExplicitLittle || syntax == tsExplicitBig;
}

constexpr bool IsLossyJpegSyntax(int syntax)
{
    return syntax == tsJpegBaseline || syntax == tsJpegExtended;
}

constexpr bool IsLossySyntax(int syntax)
{
    return IsLossyJpegSyntax(syntax) || syntax == tsJpegLSNearLossless || syntax == tsJpeg2000;
}

constexpr bool IsJpegSyntax(int syntax)
{
    return IsLossyJpegSyntax(syntax) || syntax == tsJpegLosslessSV1 || syntax == tsJpegLossless
           || syntax == tsJpegLosslessHierarchical;
}
