import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { DesktopFacts } from '../../../common/desktop/port-messages.ts';
import type { Dialogs } from '../../platform/services.ts';
import type { RuntimeLink } from '../../runtime/runtime-link.ts';
import type { WindowChannel } from '../../window/channels/window-channel.ts';
import { brokerScript } from './broker-script.ts';
import { BrokerSetup } from './broker-setup.ts';

interface Parts {
  appDir: string;
  app: Pick<DesktopFacts, 'executable'>;
  platform: NodeJS.Platform;
  background: boolean;
  env: NodeJS.ProcessEnv;
  dialogs: Dialogs;
  link: Pick<RuntimeLink, 'event'>;
  channel: Pick<WindowChannel, 'send'>;
  log(text: string): void;
}

/** The set-up of the Windows broker, which begins with `start`. Elsewhere it is "unavailable". */
export function startBrokerSetup(parts: Parts): BrokerSetup {
  const { appDir, app, platform, background, env, dialogs, link, channel, log } = parts;
  const store = join(env.ProgramFiles ?? '', 'TamselDesktopBroker');
  return new BrokerSetup({
    script: env.OSTREL_TEST_DATA ? undefined : brokerScript(platform, appDir),
    exe: app.executable,
    background,
    localAppData: env.LOCALAPPDATA,
    listBuilds: () => (attempt(() => readdirSync(store)) ?? []).filter((name) => /^[\dA-F]{16}$/.test(name)),
    dialogs,
    report: (report) => link.event('broker.setup', report),
    changed: (state) => channel.send('broker:state', state),
    log,
  });
}
