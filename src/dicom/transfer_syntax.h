#pragma once

#include <cstddef>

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

// The server takes the first one of these that a peer proposes.
inline constexpr int AcceptedSyntaxes[] = {tsJpeg2000,
                                           tsJpeg2000Lossless,
                                           tsJpegLosslessSV1,
                                           tsJpegLossless,
                                           tsJpegLosslessHierarchical,
                                           tsJpegBaseline,
                                           tsJpegExtended,
                                           tsRLE,
                                           tsImplicitLittle,
                                           tsExplicitLittle,
                                           tsExplicitBig};

// The client proposes these, unless it is told others.
inline constexpr int ProposedSyntaxes[] = {
    tsImplicitLittle, tsExplicitLittle, tsExplicitBig, tsJpegLosslessSV1, tsRLE,
    tsJpegBaseline,   tsJpegExtended};

// Whole studies are asked for in these.
inline constexpr int RetrievalSyntaxes[] = {
    tsExplicitLittle, tsImplicitLittle, tsExplicitBig, tsJpegLosslessSV1, tsRLE,
    tsJpegBaseline,   tsJpegExtended};

// So many native ones lead each of the two lists above.
inline constexpr std::size_t NativeSyntaxes = 3;

// What an archive has left aside is asked for in each of these on its own.
inline constexpr int PackedSyntaxes[] = {
    tsJpegLosslessSV1, tsRLE,          tsJpegBaseline,   tsJpeg2000Lossless,
    tsJpeg2000,        tsJpegExtended, tsJpegLSLossless, tsJpegLSNearLossless,
    tsJpegLossless};
