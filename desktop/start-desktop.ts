import { readFileSync } from 'node:fs';
import type { DesktopFacts } from '../common/desktop/port-messages.ts';
import { errorText } from '../common/errors.ts';
import { newToken } from '../machine/companies/new-token.ts';
import { stopOtherCompanies } from '../machine/companies/stop-other-companies.ts';
import { appQuit } from './assembly/app-quit.ts';
import { closeByPerson } from './assembly/close-window.ts';
import { CompanyBubble } from './assembly/company-bubble.ts';
import { desktopPaths } from './assembly/desktop-paths.ts';
import { followSettings } from './assembly/follow-settings.ts';
import { joinWebsites } from './assembly/join-websites.ts';
import { leaveWebsites } from './assembly/leave-websites.ts';
import { passPowerOn } from './assembly/pass-power-on.ts';
import { quietServices } from './assembly/quiet-services.ts';
import { ScreenCursors } from './cursors/screen-cursors.ts';
import { AppAddresses } from './media/addresses/app-addresses.ts';
import { createMediaWorkers } from './media/media-workers.ts';
import type { Shell } from './platform/shell.ts';
import { HostOperations, type OperationParts } from './runtime/host/host-operations.ts';
import { DesktopLog } from './runtime/log/desktop-log.ts';
import { logUnhandledErrors } from './runtime/log/unhandled-errors.ts';
import { runtimeEnvironment, testPersonToken } from './runtime/runtime-environment.ts';
import { RuntimeHost } from './runtime/runtime-host.ts';
import { RuntimeLink } from './runtime/runtime-link.ts';
import type { Housekeeping } from './start/housekeeping.ts';
import type { QuitCause } from './start/launch/decide-launch.ts';
import { SettingsMirror } from './start/settings-mirror.ts';
import type { WayOut } from './tabs/page/ways-out.ts';
import { startBrokerSetup } from './updates/broker/start-broker-setup.ts';
import { desktopUpdates } from './updates/desktop-updates.ts';
import { hostUpdates } from './updates/host-updates.ts';
import type { AppStart } from './updates/prepare-updater.ts';
import type { UpdateFacade } from './updates/update-facade.ts';
import { PortHandOver } from './window/channels/hand-over-port.ts';
import { limitedLines } from './window/channels/limited-lines.ts';
import { MediaArming } from './window/channels/media-arming.ts';
import { servePage } from './window/channels/page-channels.ts';
import { WindowChannel } from './window/channels/window-channel.ts';
import { FilePicker } from './window/files/file-picker.ts';
import { MainWindow } from './window/main-window.ts';
import type { DesktopApiFacts } from './window/page-api/install-desktop-api.ts';
import { ScreenCapture } from './window/pictures/screen-capture.ts';
import { PersonAtWindow } from './window/state/person-at-window.ts';
import { readWindowState, writeWindowState } from './window/state/window-state.ts';
import { TrayIcon } from './window/tray/tray-icon.ts';
import { WorkStop } from './window/tray/work-stop.ts';
import { companyToTell, windowTitle } from './window/window-title.ts';

export interface DesktopStart {
  shell: Shell;
  /** The folder of the built app. */
  appDir: string;
  app: DesktopFacts;
  /** Nothing for the first company of this PC. */
  company: string | null;
  /** Without showing the window. */
  background: boolean;
  env: NodeJS.ProcessEnv;
  /** The person's folder for what they save. */
  downloads?: string;
  /** What starts this company again. */
  again: AppStart;
  /** The system's languages, the preferred one first. */
  languages: string[];
  /** What the runtime may ask of the app beyond its window. */
  operations: Pick<OperationParts, 'companies' | 'repair'>;
  housekeeping?: Housekeeping;
  /** Writes down why the app ends, for the next start. Gives what ended it first. */
  recordQuit(by: Exclude<QuitCause, 'launcher'>): QuitCause;
  exit(code: number): void;
}

export interface Desktop {
  /** Brings the window to the front. */
  show(): Promise<void>;
  /** Asks nobody. */
  quit(): Promise<void>;
  isShown(): boolean;
  /** An update has begun to end this process. */
  isDraining(): boolean;
}

/** Builds the parts of the desktop process, joins them and starts them. */
export async function startDesktop(start: DesktopStart): Promise<Desktop> {
  const { shell, app, company, env, languages } = start;
  const paths = desktopPaths(start.appDir, app.dataDir);
  const log = new DesktopLog({ dir: paths.logs, echo: !app.packaged });
  const line = (text: string) => log.line(text);
  const services = quietServices(shell.services, env, line);
  logUnhandledErrors(process, line);
  line(`starting ${app.version}${app.packaged ? '' : ' (development)'}${env.OSTREL_TEST_DATA ? ' (test data)' : ''}`);

  const link = new RuntimeLink();
  const { rpc } = link;
  const settings = new SettingsMirror(rpc);
  const titled = () => ({ company, app, settings: settings.current });
  const title = () => windowTitle(titled());
  const refreshTitle = () => {
    window.setTitle(title());
    tray.refresh();
    bubble.refresh();
  };
  const show = () => window.show().catch((error) => line(`window not shown: ${errorText(error)}`));
  const openOutside = (address: string) => services.opener.link(address);

  const arming = new MediaArming(async (kinds) => window.page?.allowCapture(kinds));
  const channel = new WindowChannel({
    onReadyChange: () => void updates.service.evaluateRestart(),
    onLoaded() {
      channel.send('runtime:status', link.status);
      person.tellPage();
      channel.send('update:state', updates.service.state);
      refreshTitle();
      bubble.begin();
    },
  });
  const pictures = new ScreenCapture(
    services.screens,
    () => window.page,
    async () => websites?.browser.pictures() ?? [],
  );
  const notify = (heading: string, body: string) =>
    void services.notices?.show({ title: heading, body, silent: false }, (clicked) => clicked && void show());

  const tray = new TrayIcon({
    tray: services.tray,
    icon: paths.icon,
    name: title,
    platform: shell.platform,
    open: () => void show(),
    quit: () => void quit.quit('quit'),
    stopWork: () => void workStop.stop(),
    resumeWork: () => void workStop.resume(),
  });
  const stopOthers = app.companies && (() => stopOtherCompanies(app));
  const workStop = new WorkStop({ rpc, shortcuts: services.shortcuts, tray, notify, stopOthers, log: line });

  const websites = joinWebsites({
    shell,
    services,
    data: paths.data,
    downloads: start.downloads,
    link,
    settings,
    channel,
    log: line,
    openWindow: () => window.loadForOthers(),
    personUses: () => person.usedWebsite(),
  });
  const mayLeave = (way: WayOut) =>
    leaveWebsites(way, { browser: websites?.browser, dialogs: services.dialogs, title, show });
  const bubble = new CompanyBubble({
    shell: { ...shell, services },
    env,
    packaged: app.packaged,
    data: paths.data,
    pageScripts: paths.pageScripts,
    isFirst: company === null,
    company: () => companyToTell(titled()),
    rpc,
    pictures,
    channel,
    tray,
    window: () => window,
    log: line,
  });
  const cursors = new ScreenCursors({
    rpc,
    screens: services.screens,
    log: line,
    openOverlay: shell.openOverlay?.bind(shell),
  });
  const workers = createMediaWorkers({ shell, data: paths.data, pageScripts: paths.pageScripts, log: line });
  const operations = new HostOperations({
    ...start.operations,
    media: workers.media,
    printPdf: workers.printPdf,
    updates: hostUpdates(() => updates, line),
    services,
    window: {
      isPersonHere: () => person.isHere,
      show: () => void show(),
      navigate: (target) => channel.sendWhenLoaded('app:navigate', target),
    },
    onBadge: (badge) => tray.setBadge(badge),
    onDue: (due) => bubble.setDue(due),
    company: () => companyToTell(titled()),
    capture: services.screens && pictures,
    wantAgentWindow: shell.wantAgentWindow,
    websites: websites?.operations,
  });
  const host = new RuntimeHost({
    startRuntime: (options) => shell.startRuntime(options),
    module: paths.runtime,
    env: runtimeEnvironment({ env, dataDir: app.dataDir, languages }),
    launchToken: newToken('runtime'),
    personToken: testPersonToken(env),
    app,
    operations,
    onStatus: link.handleStatus,
    log,
  });
  link.bind(host);
  link.onChange((status) => {
    channel.send('runtime:status', status);
    if (status.state === 'up') {
      if (status.repair) return;
      settings.start().catch((error) => line(`settings not loaded: ${errorText(error)}`));
      workStop.start().catch((error) => line(`agent work stop state not loaded: ${errorText(error)}`));
      cursors.start().catch((error) => line(`screen cursor not started: ${errorText(error)}`));
      websites?.forgetAgents();
      websites?.browser.start().catch((error) => line(`browser tabs not loaded: ${errorText(error)}`));
    } else if (status.state !== 'starting') {
      operations.releaseAll();
      websites?.stopCasts();
      workStop.reset();
    }
  });

  const refusal = limitedLines(line);
  const ports = new PortHandOver({ channel, desktopPort: () => link.desktopPort(), log: line, refusal });
  const files = new FilePicker(services.dialogs, rpc);
  const facts: DesktopApiFacts = {
    platform: shell.platform,
    development: !app.packaged,
    has: { updates: true, screens: services.screens !== undefined, websites: websites !== undefined },
  };
  const broker = startBrokerSetup({
    appDir: start.appDir,
    app,
    platform: shell.platform,
    background: start.background,
    env,
    dialogs: services.dialogs,
    link,
    channel,
    log: line,
  });
  const window: MainWindow = new MainWindow({
    openWindow: (options) => shell.openWindow(options),
    services,
    title,
    page: {
      icon: paths.icon,
      desktopApi: `const facts = ${JSON.stringify(facts)};\n${readFileSync(paths.desktopApi, 'utf8')}`,
      serve: new AppAddresses({ ui: paths.ui, holdsUi: app.packaged, data: paths.data, rpc }).serve,
      developerTools: !app.packaged,
    },
    channel,
    // The person may have hidden the bubble, or another company shows it.
    showsCalls: () => bubble.state.out,
    state: readWindowState(paths.data),
    saveState: (state) => writeWindowState(paths.data, state),
    openOutside,
    onOpen(opened) {
      websites?.browser.attach(opened);
      opened.onChange(() => {
        person.focusMayChange();
        bubble.windowChanged();
      });
      servePage(opened.page, {
        channel,
        ports,
        updates: updates.service,
        arming,
        pictures: { window: () => pictures.windowDataUrl(), screen: () => pictures.screenDataUrl() },
        files,
        writeClipboard: (text) => services.clipboard.write(text),
        openOutside,
        window,
        person,
        websites: websites?.browser,
        broker,
        bubble,
        online: () => link.power('online'),
      });
    },
    closeAsked: () =>
      closeByPerson({
        window,
        tray,
        dialogs: services.dialogs,
        title,
        wakes: settings.current?.devices.wakeHelper !== false,
        quit: () => void quit.quit('quit'),
      }),
    isNeeded: async () => !(await mayLeave('window closed')),
    onShade(shade) {
      websites?.browser.setShade(shade);
      bubble.setShade(shade);
    },
    onFocus() {
      bubble.setDue(undefined);
      void updates.service.focused();
      start.housekeeping?.focused();
    },
    onPageGone() {
      arming.disarm();
      bubble.pageGone();
    },
    log: line,
  });
  const person = new PersonAtWindow({
    window,
    power: services.power,
    tell: (use) => channel.send('window:use', use),
  });
  followSettings(settings, { refreshTitle, applyTheme: (theme) => window.applyTheme(theme) });
  const stopPower = passPowerOn(services.power, link);
  const updates: UpdateFacade = desktopUpdates({
    appDir: start.appDir,
    app,
    company,
    start: start.again,
    platform: shell.platform,
    env,
    logs: paths.logs,
    services,
    link,
    channel,
    settings,
    holdsWork: async () => bubble.holdsWork || !(await mayLeave('update by itself')),
    mayLeave: () => mayLeave('update'),
    quit: () => void quit.quit('update installs'),
    log: line,
  });
  const cleanup = [
    () => workStop.dispose(),
    () => workers.dispose(),
    () => websites?.dispose(),
    () => bubble.dispose(),
    () => cursors.dispose(),
  ];
  const quit = appQuit({
    start,
    link,
    window,
    channel,
    operations,
    tray,
    updates,
    cleanup,
    stopPower,
    mayLeave: () => mayLeave('quit'),
    log,
  });

  start.housekeeping?.begin({ services, settings, link, tray, refreshTitle, show });
  host.start();
  tray.create();
  updates.service.start();
  if (start.background) bubble.begin();
  else await window.show();
  broker.start();
  return {
    show,
    quit: () => quit.quit('app must end'),
    isShown: () => window.isShown,
    isDraining: () => updates.draining,
  };
}
