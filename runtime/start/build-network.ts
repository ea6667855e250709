import type { AppToken } from '../../common/app-token.ts';
import { type CalendarKind, calendarKinds } from '../../common/connectors/calendar-kinds.ts';
import type { PeerMode } from '../../common/settings/choices.ts';
import { guarded } from '../../machine/log/log.ts';
import { Portability } from '../backup/portability.ts';
import { watchCalendars } from '../calendar/sources/watch-calendars.ts';
import type { ConnectionKind, ConnectionWatch } from '../connectors/stopped/connection-watch.ts';
import { StoppedConnections } from '../connectors/stopped/stopped-connections.ts';
import { watchAccounts } from '../connectors/stopped/watch-accounts.ts';
import { watchApps } from '../connectors/stopped/watch-apps.ts';
import { watchBridges } from '../connectors/stopped/watch-bridges.ts';
import { TelegramBridge } from '../connectors/telegram/telegram-bridge.ts';
import { telegramConnectTool } from '../connectors/telegram/telegram-connect-tool.ts';
import { DeviceNetwork } from '../devices/device-network.ts';
import { KeepAwake } from '../devices/waking/keep-awake.ts';
import { bindAddressFor } from '../net/incoming/addresses.ts';
import { registerViewPeers } from '../rpc/browser/view-peers.ts';
import { registerMembersPeer } from '../rpc/chats/colleagues/members-peer.ts';
import { registerPeerMethods } from '../rpc/devices/peer-methods.ts';
import { Onboarding } from '../server/first-run/onboarding.ts';
import { HttpServer } from '../server/http/http-server.ts';
import { defaultPort } from '../server/http/listener.ts';
import { StaticUi } from '../server/http/static/static-ui.ts';
import { dropInstall } from '../server/notices/install-follow-up.ts';
import type { RpcExtras } from '../server/rpc/rpc-extras.ts';
import { RpcHub } from '../server/rpc/rpc-hub.ts';
import type { Services } from '../services.ts';
import type { RuntimeCore } from './build-services.ts';
import { RestartPause } from './restart-pause.ts';
import { systemExtras } from './system-extras.ts';

interface NetworkOptions {
  core: RuntimeCore;
  staticDir: string;
  launchToken: AppToken;
  personToken: AppToken;
  startedAt: number;
  port?: number;
  peer?: PeerMode;
}

export interface NetworkParts {
  rpc: RpcHub;
  http: HttpServer;
  extras: RpcExtras;
  restartPause: RestartPause;
  bridges: TelegramBridge;
  stopped: StoppedConnections;
  devices: DeviceNetwork;
  keepAwake: KeepAwake;
}

/** Adds the parts that face other processes and devices. Nothing listens yet. */
export function buildNetwork(options: NetworkOptions): NetworkParts {
  const { core, launchToken, personToken, startedAt } = options;
  const { services } = core;
  const { settings, dispatcher, log } = services;
  const peerMode = () => options.peer ?? settings.get().devices.peer;

  const restartPause = new RestartPause({
    stop: () => dispatcher.stop(),
    start: () => dispatcher.start(),
    dropped: (reason) => guarded(log, 'install receipt not read', () => dropInstall(services, reason)),
    log,
  });
  const ui = new StaticUi(options.staticDir, services.paths.data);
  const network = new DeviceNetwork(services, peerMode, (phone, scope) => rpc.attach(phone, scope));
  registerPeerMethods(services);
  registerViewPeers(services);
  const keepAwake = new KeepAwake(services);
  const system = systemExtras({ core, restartPause, startedAt, keepAwake, peer: () => network.listener.state() });
  const bridges = new TelegramBridge(services);
  services.tools.register(telegramConnectTool(bridges));
  const stopped = new StoppedConnections(services, connectionWatches(services, bridges));
  const extras: RpcExtras = {
    onboarding: new Onboarding(services),
    system,
    portability: new Portability(services),
    ui,
    bridges,
    network,
  };
  const rpc: RpcHub = new RpcHub(services, extras);
  registerMembersPeer(services, rpc);
  const bind = () => ({ host: bindAddressFor(settings.get().pwa.bind), port: options.port ?? defaultPort });
  const http = new HttpServer({
    services,
    rpc,
    ui,
    launchToken,
    personToken,
    bind,
    peerMode,
    pairing: network.pairing,
  });
  return { rpc, http, extras, restartPause, bridges, stopped, devices: network, keepAwake };
}

export function connectionWatches(services: Services, telegram: TelegramBridge) {
  const [apps, calendars] = [watchApps(services), watchCalendars(services)];
  const kinds = Object.keys(calendarKinds) as CalendarKind[];
  const watchesOfCalendars = Object.fromEntries(kinds.map((kind) => [kind, calendars])) as Record<
    CalendarKind,
    ConnectionWatch
  >;
  return {
    mail: apps,
    http: apps,
    stdio: apps,
    ...watchesOfCalendars,
    telegram: watchBridges(services, telegram),
    account: watchAccounts(services),
  } satisfies Record<ConnectionKind, ConnectionWatch>;
}
