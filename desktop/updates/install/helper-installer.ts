import { errorText } from '../../../common/errors.ts';
import type { Download } from '../feed/download-file.ts';
import type { Installer } from '../feed/feed-updater.ts';
import { type HelperLaunch, type HelperOutcome, runHelper } from './helper-launch.ts';

interface HelperInstallerOptions {
  launchFor(update: Download): HelperLaunch;
  logs: string;
  quit(launch?: HelperLaunch): void;
  log(text: string): void;
  /** Installs without the helper, where that can be done. */
  installDirectly?(update: Download): void;
  run?(launch: HelperLaunch, outcome: HelperOutcome): void;
}

/** Hands the install to a script that outlives the app, and quits. */
export class HelperInstaller implements Installer {
  #underWay?: { launch: HelperLaunch; started: boolean };

  constructor(private readonly options: HelperInstallerOptions) {}

  quitAndInstall(update: Download): void {
    const {
      launchFor,
      logs,
      quit,
      log,
      run = (launch, outcome) => runHelper(launch, { logs }, outcome),
    } = this.options;
    if (this.#underWay) {
      if (this.#underWay.started) quit(this.#underWay.launch);
      return;
    }
    const launch = launchFor(update);
    const underWay = { launch, started: false };
    this.#underWay = underWay;
    const failed = (error: unknown) => {
      if (this.#underWay !== underWay || underWay.started) return;
      this.#underWay = undefined;
      const { installDirectly } = this.options;
      log(`update helper not used (${errorText(error)})${installDirectly ? '; the installer relaunches the app' : ''}`);
      installDirectly?.(update);
    };
    const outcome: HelperOutcome = {
      started() {
        underWay.started = true;
        log('update helper started; quitting for the install');
        quit(launch);
      },
      failed,
      ended: () => {
        if (this.#underWay === underWay) this.#underWay = undefined;
        log('update helper ended');
      },
    };
    try {
      run(launch, outcome);
    } catch (error) {
      failed(error);
    }
  }
}
