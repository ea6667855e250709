import { spawnProcess } from '../../machine/processes/spawn-process.ts';
import { relaunchAfterExit } from '../runtime/relaunch-after-exit.ts';
import { companyWord, dataWord } from './launch/launch-words.ts';

interface AppProgram {
  /** Where the app is a script, the program that runs it. */
  execPath: string;
  script?: string;
  /** Where the app runs as an AppImage, that file. */
  appImage?: string;
  /** The first company's folder, where it is not the usual one. */
  data?: string;
}

/** How this app is started, for any company of this PC. */
export class AppCommand {
  constructor(private readonly app: AppProgram) {}

  get program(): string {
    return this.app.appImage ?? this.app.execPath;
  }

  args(company: string | null, ...words: string[]): string[] {
    const { appImage, script, data } = this.app;
    const own = appImage || !script ? [] : [script];
    return [...own, ...(data ? [dataWord(data)] : []), ...companyWord(company), ...words];
  }

  /** A process that lives on without this one. Fails when it does not start. */
  async start(company: string | null, ...words: string[]): Promise<void> {
    const child = spawnProcess(this.program, this.args(company, ...words), { detached: true, stdio: 'ignore' });
    await new Promise<void>((resolve, reject) => child.once('spawn', resolve).once('error', reject));
    child.unref();
  }

  /** Once this process has ended. */
  startAfterExit(company: string | null, ...words: string[]): void {
    const { appImage } = this.app;
    const args = this.args(company, ...words);
    relaunchAfterExit({ platform: process.platform, pid: process.pid, execPath: this.program, args, appImage });
  }
}
