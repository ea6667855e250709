import { minuteMs } from '../../../common/time/durations.ts';
import type { LoginItem } from '../../platform/services.ts';
import type { RunProgram } from '../../updates/mac/run-program.ts';

/** For a tool that nobody waits for. */
export const toolMs = minuteMs;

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
  loginItem?: LoginItem;
  run: RunProgram;
  log(line: string): void;
}
