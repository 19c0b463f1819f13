#pragma once

// The UID registry's constants of services that are asked for by name.
inline constexpr int Verification = 0x1001;
inline constexpr int PatientRootFind = 0x1024;
inline constexpr int PatientRootMove = 0x1025;
inline constexpr int StudyRootFind = 0x1027;
inline constexpr int StudyRootMove = 0x1028;
inline constexpr int StudyRootGet = 0x1029;
inline constexpr int ModalityWorklist = 0x102D;
// Only programs of this family offer these; they are not for everybody.
inline constexpr int PrivateServices = 0x11F9;
