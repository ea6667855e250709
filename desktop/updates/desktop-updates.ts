import type { DesktopFacts } from '../../common/desktop/port-messages.ts';
import { errorText } from '../../common/errors.ts';
import { minuteMs } from '../../common/time/durations.ts';
import { unrefTimers } from '../../common/time/timers.ts';
import type { DesktopServices } from '../platform/services.ts';
import type { RuntimeLink } from '../runtime/runtime-link.ts';
import { preferenceChanges, type SettingsMirror } from '../start/settings-mirror.ts';
import type { WindowChannel } from '../window/channels/window-channel.ts';
import type { Machine } from './feed/release-files.ts';
import { bundleOf, settleMacUpdate } from './mac/mac-install.ts';
import { type AppStart, helperFor, macCache, prepareUpdater } from './prepare-updater.ts';
import { readReleaseInfo } from './release-info.ts';
import { UpdateFacade } from './update-facade.ts';
import { inertUpdater, type Updater } from './updater.ts';

interface Parts {
  /** The folder of the built app. */
  appDir: string;
  app: Pick<DesktopFacts, 'version' | 'packaged' | 'dataDir'>;
  /** Nothing for the first company of this PC. */
  company: string | null;
  start: AppStart;
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  logs: string;
  services: Pick<DesktopServices, 'idleSeconds' | 'opener' | 'power' | 'trash'>;
  link: RuntimeLink;
  channel: WindowChannel;
  settings: SettingsMirror;
  holdsWork(): Promise<boolean>;
  mayLeave(): Promise<boolean>;
  quit(): void;
  log(text: string): void;
}

const settleMs = 1.5 * minuteMs;

/** The updates of the desktop app. They begin with `service.start`. */
export function desktopUpdates(parts: Parts): UpdateFacade {
  const { appDir, app, start, platform, env, logs, services, link, channel, settings, holdsWork, mayLeave, quit, log } =
    parts;
  const release = readReleaseInfo(appDir);
  const machine: Machine = { platform, arch: process.arch, deb: release?.kind === 'deb' };
  const { feed } = release ?? {};
  const mayUpdate = app.packaged && !env.OSTREL_TEST_DATA;
  const updater = mayUpdate
    ? updaterOr(inertUpdater, log, () => {
        if (!release || !feed) throw new Error('This build names no release feed.');
        return prepareUpdater({
          release: { ...release, feed },
          machine,
          version: app.version,
          start,
          logs,
          env,
          quit: (launch) => facade.quitForUpdate(launch),
          log,
        });
      })
    : inertUpdater;
  const facade: UpdateFacade = new UpdateFacade({
    updater,
    enabled: updater !== inertUpdater,
    machine,
    version: app.version,
    feed: feed ?? '',
    autoDownload: () => settings.current?.preferences.autoDownloadUpdates ?? false,
    window: channel,
    holdsWork,
    mayLeave,
    idleSeconds: services.idleSeconds && (() => services.idleSeconds?.() ?? Promise.resolve(0)),
    link,
    publish(state) {
      channel.send('update:state', state);
      link.event('update.state', state);
    },
    openExternal: (address) => services.opener.link(address),
    helperFor: helperFor({ machine, start, logs }, env),
    logs,
    quit,
    log,
  });
  follow(facade, parts);
  if (platform === 'darwin' && updater !== inertUpdater && parts.company === null) settleLater(parts);
  return facade;
}

function updaterOr(other: Updater, log: (text: string) => void, prepare: () => Updater): Updater {
  try {
    return prepare();
  } catch (error) {
    log(`updater not available: ${errorText(error)}`);
    return other;
  }
}

function follow(facade: UpdateFacade, { link, settings, services }: Parts): void {
  const { service } = facade;
  link.onChange(({ state }) => {
    if (state === 'up') facade.runtimeUp().catch(() => {});
  });
  link.rpc.on('device.upserted', (device) => facade.deviceSeen(device));
  void link.rpc.subscribe('system');
  settings.onChange((now, before) => {
    if (preferenceChanges(now, before).includes('autoDownloadUpdates')) void service.autoDownloadChanged();
  });
  services.power.onEvent((event) => {
    if (event === 'resume') service.resumed();
  });
}

function settleLater({ app, start, env, services, log }: Parts): void {
  const { trash } = services;
  if (!trash) return;
  const settling = { bundle: bundleOf(start.program), ...app, cacheDir: macCache(env), trash, log };
  unrefTimers.set(() => {
    settleMacUpdate(settling).catch((error) => log(`settling after start failed: ${errorText(error)}`));
  }, settleMs);
}
