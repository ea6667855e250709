import type { DesktopServices } from '../platform/services.ts';
import type { Shell } from '../platform/shell.ts';
import type { OperationParts } from '../runtime/host/host-operations.ts';
import type { RuntimeLink } from '../runtime/runtime-link.ts';
import { WorkspaceBrowser } from '../tabs/workspace-browser.ts';
import type { WindowChannel } from '../window/channels/window-channel.ts';

interface Parts {
  shell: Shell;
  services: DesktopServices;
  /** The company's data folder. */
  data: string;
  link: RuntimeLink;
  channel: WindowChannel;
  log(line: string): void;
}

export interface Websites {
  browser: WorkspaceBrowser;
  operations: NonNullable<OperationParts['websites']>;
  dispose(): void;
}

/** The websites in the window, for the person, and for the agents and devices that see them too. */
export function joinWebsites({ shell, services, data, link, channel, log }: Parts): Websites | undefined {
  const openTabs = shell.webTabs?.bind(shell);
  if (!openTabs) return undefined;
  const browser = new WorkspaceBrowser({
    ...{ data, openTabs, log, rpc: link.rpc, platform: shell.platform },
    send: (name, value) => channel.send(name, value),
    reveal: (path) => services.opener.path(path, true),
    workers: () => undefined,
  });
  return {
    browser,
    operations: { relieve: () => browser.relieve() },
    dispose: () => browser.flush(),
  };
}
