import type { AppFacts, HostAdapter, HostSideView, PowerEvent } from '../../../common/desktop/host-adapter.ts';
import type { HostOperation } from '../../../common/desktop/port-messages.ts';
import { errorText } from '../../../common/errors.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Seals } from './company-seals.ts';
import type { HostRequests } from './host-requests.ts';

interface DesktopHostOptions {
  app: AppFacts;
  /** The host operations that the desktop process has. */
  offers: readonly string[];
  requests: HostRequests;
  seals: Seals;
  onPower(listener: (event: PowerEvent) => void): () => void;
  onSideView: HostSideView['onUpdate'];
}

/** Seals in the desktop process, with the system's keyring. */
export function desktopSeals(requests: HostRequests): Seals {
  return {
    keyHost: 'desktop',
    async encrypt(plain) {
      return (await requests.ask<{ cipher: Uint8Array }>('encrypt', { plain })).cipher;
    },
    async decrypt(cipher, deadlineMs) {
      return (await requests.ask<{ plain: string }>('decrypt', { cipher }, deadlineMs)).plain;
    },
  };
}

/** The desktop process around this runtime. What it doesn't offer, the host doesn't have. */
export function desktopHost(options: DesktopHostOptions): HostAdapter {
  const { app, requests, onPower, seals } = options;
  return {
    ...seals,
    ownWindow: true,
    app,
    onPower,
    async notify(notice) {
      return (await requests.ask<{ clicked: boolean }>('notify', notice)).clicked;
    },
    async openExternal(url) {
      await requests.ask('openExternal', { url });
    },
    async openPath(path, reveal = false) {
      await requests.ask('openPath', { path, reveal });
    },
    async idleSeconds() {
      return (await requests.ask<{ seconds: number }>('idleSeconds')).seconds;
    },
    keepAwake(reason, onLost = () => {}) {
      const held = requests.ask<{ id: number }>('keepAwake', { reason: firstChars(reason, 200) });
      held.catch((error) => onLost(errorText(error)));
      return () => void held.then(({ id }) => requests.ask('releaseAwake', { id })).catch(() => {});
    },
    async extendBoot(reason) {
      await requests.ask('runtime.booting', { reason });
    },
    async restart() {
      await requests.ask('runtime.restart');
    },
    ...offeredServices(options),
  };
}

function offeredServices({ offers, requests, onSideView }: DesktopHostOptions): Partial<HostAdapter> {
  const offered = <Work>(op: HostOperation, work: Work) => (offers.includes(op) ? work : undefined);
  const job = <Job extends object, Result>(op: HostOperation) =>
    offered(op, (args: Job): Promise<Result> => requests.ask(op, args));
  return {
    setBadge: job('setBadge'),
    memory: offered('memory.info', {
      info: () => requests.ask('memory.info'),
      relieve: () => requests.ask('memory.relieve'),
    }),
    media: {
      audio: job('media.audio'),
      image: job('media.image'),
      keyframes: job('media.analyze'),
      preview: job('media.preview'),
    },
    capture: job('screenshot'),
    wantAgentWindow: job('agentWindow.want'),
    sideBrowser: job('sideBrowser'),
    sideView: offered('sideCast', {
      cast: (request) => requests.ask('sideCast', request),
      input: (request) => requests.ask('sideInput', request),
      nav: (request) => requests.ask('sideNav', request),
      onUpdate: onSideView,
    }),
    printPdf: offered(
      'pdf.print',
      async (html) => (await requests.ask<{ data: Uint8Array }>('pdf.print', { html })).data,
    ),
    update: offered('app.update', () => requests.ask('app.update')),
    install: offered('app.install', (installer) => requests.ask('app.install', { installer })),
    openCompany: job('company.open'),
    removeCompany: job('company.remove'),
    repairRelaunch: offered('repair.relaunch', () => requests.ask('repair.relaunch')),
    repairFresh: offered('repair.fresh', (schema) => requests.ask('repair.fresh', { schema })),
    repairDownloads: offered(
      'repair.downloads',
      async () => (await requests.ask<{ path: string }>('repair.downloads')).path,
    ),
    repairBringBack: offered('repair.bringBack', (appSchema) => requests.ask('repair.bringBack', { appSchema })),
  };
}
