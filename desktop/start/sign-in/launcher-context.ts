export interface ProgramEnd {
  /** Nothing when it did not start, or was cut off. */
  code?: number;
  output: string;
  errors: string;
}

export type RunProgram = (program: string, args: string[], timeoutMs?: number) => Promise<ProgramEnd>;

/** One company, and the system that is to start it. */
export interface LauncherContext {
  platform: NodeJS.Platform;
  packaged: boolean;
  testMode: boolean;
  executable: string;
  /** What starts this company in the background, as a start by the system. */
  args: string[];
  /** The app's, followed by the company's id for all but the first one. */
  name: string;
  company: string | null;
  /** The account, on Windows with its domain. */
  user: string;
  uid: number;
  home: string;
  configHome: string;
  dataDir: string;
  icon: string;
  run: RunProgram;
  log(line: string): void;
}
