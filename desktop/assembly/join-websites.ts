import { humanId } from '../../common/ids.ts';
import type { Clock } from '../../common/time/clock.ts';
import type { Timers } from '../../common/time/timers.ts';
import type { DesktopServices } from '../platform/services.ts';
import type { Shell } from '../platform/shell.ts';
import type { OperationParts } from '../runtime/host/host-operations.ts';
import type { RuntimeLink } from '../runtime/runtime-link.ts';
import { SideCast } from '../side/cast/side-cast.ts';
import { SideBrowser } from '../side/side-browser.ts';
import type { SettingsMirror } from '../start/settings-mirror.ts';
import type { TabWorkers } from '../tabs/person-tabs.ts';
import { WorkspaceBrowser } from '../tabs/workspace-browser.ts';
import type { WindowChannel } from '../window/channels/window-channel.ts';

interface Parts {
  shell: Pick<Shell, 'webTabs' | 'platform'>;
  services: Pick<DesktopServices, 'opener'>;
  /** The company's data folder. */
  data: string;
  /** The person's own. */
  downloads?: string;
  link: Pick<RuntimeLink, 'rpc' | 'tell'>;
  settings: Pick<SettingsMirror, 'current'>;
  channel: Pick<WindowChannel, 'send'>;
  /** Out of sight, where the person has closed it. */
  openWindow(): Promise<void>;
  /** The person does something in one of them, before this PC. */
  personUses(): void;
  log(line: string): void;
  clock?: Clock;
  timers?: Timers;
}

export interface Websites {
  browser: WorkspaceBrowser;
  operations: NonNullable<OperationParts['websites']>;
  stopCasts(): void;
  forgetAgents(): void;
  dispose(): void;
}

/** The websites in the window, for the person, and for the agents and devices that see them too. */
export function joinWebsites(parts: Parts): Websites | undefined {
  const { shell, services, data, downloads, link, settings, channel, openWindow, personUses, log, clock, timers } =
    parts;
  const openTabs = shell.webTabs?.bind(shell);
  if (!openTabs) return undefined;
  const browser = new WorkspaceBrowser({
    data,
    downloads,
    openTabs,
    log,
    clock,
    timers,
    rpc: link.rpc,
    platform: shell.platform,
    send: (name, value) => channel.send(name, value),
    reveal: (path) => services.opener.path(path, true),
    workers: () => workers,
  });
  const tabs = () => browser.forOthers;
  const side = new SideBrowser({
    tabs,
    hold: browser.holdDocuments,
    personUses,
    pointer: (point) => link.tell({ type: 'pointer', point }),
    person: () => ({ kind: 'person', id: humanId, name: settings.current?.profile.name.trim() || 'Owner' }),
  });
  const cast = new SideCast({ side, tabs, send: (update) => link.tell({ type: 'side-view', update }) });
  const workers: TabWorkers = {
    tab: (id, tab) => side.tab(id, tab),
    personUsed: (id) => side.personUsed(id),
    usedAt: (id) => side.usedAt(id),
    isPersons: (id) => side.isPersons(id),
    writtenAt: (id) => side.writtenAt(id),
    isOnlyCopy: (id) => side.isOnlyCopy(id),
    holdsUnsent: (id) => side.holdsUnsent(id),
    pick: (id, on) => side.pick(id, on),
    watched: (id) => cast.watched(id),
  };
  const inWindow =
    <Request, Answer>(work: (request: Request) => Promise<Answer>) =>
    async (request: Request): Promise<Answer> => {
      await openWindow();
      return work(request);
    };
  return {
    browser,
    operations: {
      call: inWindow((request) => side.call(request)),
      cast: inWindow((request) => cast.cast(request)),
      input: (request) => cast.input(request),
      nav: inWindow((request) => cast.nav(request)),
      relieve: () => browser.relieve(),
    },
    stopCasts: () => cast.stopAll(),
    forgetAgents: () => side.forgetAgents(),
    dispose() {
      browser.flush();
      side.dispose();
    },
  };
}
