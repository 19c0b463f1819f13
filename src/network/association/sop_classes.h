#pragma once

// The UID registry's constants of services that are asked for by name.
inline constexpr int Verification = 0x1001;
inline constexpr int PatientRootFind = 0x1024;
inline constexpr int PatientRootMove = 0x1025;
inline constexpr int StudyRootFind = 0x1027;
inline constexpr int StudyRootMove = 0x1028;
inline constexpr int StudyRootGet = 0x1029;
inline constexpr int ModalityWorklist = 0x102D;
inline constexpr int BasicFilmSession = 0x100C;
inline constexpr int BasicFilmBox = 0x100D;
inline constexpr int BasicGrayscaleImageBox = 0x100E;
inline constexpr int BasicColorImageBox = 0x100F;
inline constexpr int PrinterClass = 0x1013, PrinterInstance = 0x4003;
inline constexpr int BasicGrayscalePrint = 0x3004; // all of them together
// Only programs of this family offer these; they are not for everybody.
inline constexpr int PrivateServices = 0x11F9;
