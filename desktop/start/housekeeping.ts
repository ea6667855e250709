import { existsSync } from 'node:fs';
import { homedir, userInfo } from 'node:os';
import { join } from 'node:path';
import type { DesktopFacts } from '../../common/desktop/port-messages.ts';
import { errorText, throwUnavailable } from '../../common/errors.ts';
import { SerialQueue } from '../../common/serial-queue.ts';
import type { DesktopServices } from '../platform/services.ts';
import type { RuntimeLink } from '../runtime/runtime-link.ts';
import { runProgram } from '../updates/mac/run-program.ts';
import type { TrayIcon } from '../window/tray/tray-icon.ts';
import type { AppCommand } from './app-command.ts';
import { CompanyMenus } from './companies/company-menus.ts';
import { isRemoved } from './companies/removal-mark.ts';
import { sweepRemoved } from './companies/sweep-removed.ts';
import { words } from './launch/launch-words.ts';
import type { RunStateFile } from './launch/run-state.ts';
import { preferenceChanges, type SettingsMirror } from './settings-mirror.ts';
import { applySignInEntries } from './sign-in/apply-sign-in-entries.ts';
import { listAppImage } from './sign-in/desktop-entry.ts';
import type { LauncherContext } from './sign-in/launcher-context.ts';
import { armDueStart } from './sign-in/windows-task.ts';
import { registerWaker } from './wake/register-waker.ts';
import { startWakeHelper } from './wake/start-wake-helper.ts';

interface HousekeepingOptions {
  app: DesktopFacts;
  appDir: string;
  company: string | null;
  command: AppCommand;
  runState: RunStateFile;
  testMode: boolean;
  env: NodeJS.ProcessEnv;
  log(line: string): void;
}

/** What it follows of the running app. */
export interface AppParts {
  services: Pick<DesktopServices, 'notices' | 'trash' | 'jumpList' | 'dock' | 'loginItem'>;
  settings: SettingsMirror;
  link: Pick<RuntimeLink, 'rpc' | 'onChange' | 'isUp'>;
  tray: Pick<TrayIcon, 'setCompanies'>;
  refreshTitle(): void;
  show(): void;
}

/** Keeps what the system and the other companies of this PC know of this one. */
export class Housekeeping {
  #parts?: AppParts;
  #menus?: CompanyMenus;
  #sweeping?: Promise<void>;
  /** The system's own programs take their time, and the person may have changed their mind. */
  readonly #signIn = new SerialQueue();

  constructor(private readonly options: HousekeepingOptions) {}

  begin(parts: AppParts): void {
    const { app, command, company, log } = this.options;
    const { services, settings, link, tray, refreshTitle, show } = parts;
    this.#parts = parts;
    if (app.companies) {
      this.#menus = new CompanyMenus({
        list: () => link.rpc.call('companies.list'),
        open: async (id) => (id === company ? show() : command.start(id)),
        command: (id) => ({ program: command.program, args: command.args(id) }),
        setTray: (entries) => tray.setCompanies(entries),
        services,
        onSeveral: refreshTitle,
        log,
      });
    }
    link.onChange((status) => {
      if (status.state === 'up' && !status.repair) void this.#menus?.refresh();
    });
    settings.onChange((now, before) => {
      if (preferenceChanges(now, before).includes('openAtLogin')) {
        void this.#applySignIn(now.preferences.openAtLogin);
      }
      if (!before || now.devices.wakeHelper !== before.devices.wakeHelper) this.#registerWaker(now.devices.wakeHelper);
      const { name, company: label } = now.profile;
      if (before && (name !== before.profile.name || label !== before.profile.company)) void this.#menus?.refresh();
    });
    this.#followAppImage();
    this.sweep();
  }

  focused(): void {
    if (this.#parts?.link.isUp) this.#menus?.focused();
  }

  /** The app was started once more: perhaps by a company that has just been made, or that removes another one. */
  otherStart(): void {
    const { link, settings } = this.#parts ?? {};
    if (link?.isUp) void this.#menus?.refresh();
    this.#followAppImage();
    if (this.options.env.APPIMAGE && settings?.current)
      void this.#applySignIn(settings.current.preferences.openAtLogin);
    this.sweep();
  }

  sweep(): void {
    const { app, company, log } = this.options;
    const { services } = this.#parts ?? {};
    if (!app.companies || !services) return;
    this.#sweeping ??= sweepRemoved({
      companies: app.companies,
      company,
      trash: services.trash ?? (async () => throwUnavailable('This desktop has no recycle bin.')),
      dropSignInEntries: (id, folder) => applySignInEntries(false, this.#launcher(id, folder)),
      notify: (title, body) => void services.notices?.show({ title, body, silent: false }, () => {}),
      log,
    })
      .catch((error) => log(`removed companies not looked for: ${errorText(error)}`))
      .finally(() => (this.#sweeping = undefined));
  }

  /** The last step of a quit. */
  async armDueStart(): Promise<void> {
    const { app, company, runState } = this.options;
    const on = this.#parts?.settings.current?.preferences.openAtLogin ?? false;
    await armDueStart(on, runState.by, this.#launcher(company, app.dataDir));
  }

  /** Once the runtime has stopped, which knew whether anybody could wake it. */
  startWakeHelper(answer: { sleeper: boolean } | undefined): void {
    const { app, runState } = this.options;
    if (runState.by === 'person' && answer?.sleeper && !isRemoved(app.dataDir)) startWakeHelper(this.#waker());
  }

  #applySignIn(on: boolean): Promise<void> {
    const { company, app } = this.options;
    return this.#signIn.run(() => applySignInEntries(on, this.#launcher(company, app.dataDir)));
  }

  /** The person may have moved it. */
  #followAppImage(): void {
    const { app, appDir, testMode, env, log } = this.options;
    const { APPIMAGE, XDG_DATA_HOME } = env;
    if (process.platform !== 'linux' || !APPIMAGE || !app.packaged || testMode) return;
    try {
      const dataHome = XDG_DATA_HOME || join(homedir(), '.local', 'share');
      listAppImage(APPIMAGE, join(appDir, 'ui', 'icon.png'), dataHome);
    } catch (error) {
      log(`desktop entry not updated: ${errorText(error)}`);
    }
  }

  #registerWaker(on = true): void {
    const { app, testMode, env } = this.options;
    const { platform } = process;
    const context = { ...this.#waker(), platform, packaged: app.packaged, testMode, localAppData: env.LOCALAPPDATA };
    registerWaker(on, context);
  }

  #waker() {
    return wakerOf(this.options);
  }

  #launcher(company: string | null, dataDir: string): LauncherContext {
    const { app, appDir, command, testMode, env, log } = this.options;
    const { uid, username } = userInfo();
    const { USERDOMAIN, USERNAME = username } = env;
    const isWindows = process.platform === 'win32';
    return {
      platform: process.platform,
      packaged: app.packaged,
      testMode,
      executable: command.program,
      args: command.args(company, words.background, words.launcher),
      name: ['Tamsel', company].filter(Boolean).join(' '),
      company,
      user: isWindows ? [USERDOMAIN, USERNAME].filter(Boolean).join('\\') : username,
      uid,
      home: homedir(),
      configHome: env.XDG_CONFIG_HOME || join(homedir(), '.config'),
      dataDir,
      icon: join(appDir, 'ui', 'icon.png'),
      loginItem: this.#parts?.services.loginItem,
      run: runProgram,
      log,
    };
  }
}

/** The helper is a part of the build. */
export function wakerOf({
  appDir,
  command,
  company,
  app,
  log,
}: Pick<HousekeepingOptions, 'appDir' | 'command' | 'company' | 'log'> & { app: { dataDir: string } }) {
  const [script, helper] = [join(appDir, 'runtime', 'sleeper.js'), join(appDir, 'resources', 'TamselWakeHelper.exe')];
  return {
    exe: command.program,
    args: command.args(company, words.background),
    script: existsSync(script) ? script : undefined,
    helper: process.platform === 'win32' && existsSync(helper) ? helper : undefined,
    dataDir: app.dataDir,
    log,
  };
}
