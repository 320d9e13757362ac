interface ImportMetaEnv {
  readonly PROGRAM_VERSION: string; // "1.0.0"
}
