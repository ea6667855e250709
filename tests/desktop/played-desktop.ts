import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { RuntimeStatus } from '../../common/desktop/desktop-api.ts';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { startRuntimeChild } from '../../desktop/platform/node/start-runtime-child.ts';
import type { RuntimeChild } from '../../desktop/platform/shell.ts';
import { HostOperations, type OperationParts } from '../../desktop/runtime/host/host-operations.ts';
import { DesktopLog } from '../../desktop/runtime/log/desktop-log.ts';
import { RuntimeClient } from '../../desktop/runtime/runtime-client.ts';
import { runtimeEnvironment } from '../../desktop/runtime/runtime-environment.ts';
import { RuntimeHost } from '../../desktop/runtime/runtime-host.ts';
import { RuntimeLink } from '../../desktop/runtime/runtime-link.ts';
import { newToken } from '../../machine/companies/new-token.ts';
import { seal, unseal } from '../../runtime/storage/host/seal.ts';
import { desktopRuntime } from '../../scripts/folders.ts';
import { emptyEnvironment } from '../support/empty-machine.ts';
import { tempFolder } from '../support/temp-folder.ts';

interface PlayOptions {
  data?: string;
  env?: Record<string, string>;
  parts?: Partial<OperationParts>;
  keyringProblem?: () => string | undefined;
  /** What the keyring seals with. Another one is that of a keyring that was reset. */
  keyringKey?: () => Buffer;
  companies?: AppFacts['companies'];
}

const key = randomBytes(32);

/** The desktop process without its window, around the built runtime. */
export function playDesktop({
  data = tempFolder(),
  env,
  parts,
  keyringProblem,
  keyringKey = () => key,
  companies,
}: PlayOptions = {}) {
  const asked: unknown[][] = [];
  const awakeFor = new Set<string>();
  const statuses: RuntimeStatus[] = [];
  const children: RuntimeChild[] = [];
  const services: OperationParts['services'] = {
    keyring: {
      problem: async () => keyringProblem?.(),
      encrypt: async (text) => seal(keyringKey(), text),
      decrypt: async (sealed) => unseal(keyringKey(), sealed),
    },
    opener: {
      link: async (address) => void asked.push(['link', address]),
      path: async (path, reveal) => void asked.push(['path', path, reveal]),
    },
    power: {
      onEvent: () => () => {},
      keepAwake: (reason) => {
        awakeFor.add(reason);
        return () => void awakeFor.delete(reason);
      },
    },
    notices: {
      show: ({ title }) => {
        asked.push(['notice', title]);
        return { close: () => {} };
      },
    },
    idleSeconds: async () => 0,
    beep: () => {},
  };
  const window = { isPersonHere: () => false, show: () => {}, navigate: () => {} };
  const operations = new HostOperations({ services, window, onBadge() {}, ...parts });
  const log = new DesktopLog({ dir: join(data, 'logs'), echo: false });
  const link = new RuntimeLink();
  link.onChange((status) => statuses.push(status));
  const host = new RuntimeHost({
    startRuntime: (options) => {
      const child = startRuntimeChild(options);
      children.push(child);
      return child;
    },
    module: desktopRuntime,
    env: runtimeEnvironment({
      env: emptyEnvironment(join(data, '.home'), {
        OSTREL_FAKE_ENGINE: '1',
        OSTREL_WORKSPACE: join(data, 'workspace'),
        ...env,
      }),
      dataDir: data,
      languages: ['en'],
    }),
    launchToken: newToken('runtime'),
    app: {
      version: '1.0.0',
      packaged: false,
      dataDir: data,
      executable: process.execPath,
      pid: process.pid,
      companies,
    },
    operations,
    onStatus: link.handleStatus,
    log,
  });
  link.bind(host);
  onTestFinished(async () => {
    await link.stop();
    log.close();
  });
  link.start();
  return {
    data,
    link,
    host,
    asked,
    awakeFor,
    statuses,
    children,
    /** Calls as the person at the window. */
    async window(): Promise<RuntimeClient> {
      const port = await link.desktopPort();
      if (!port) throw new Error('There is no runtime.');
      const client = new RuntimeClient();
      client.attach(port);
      return client;
    },
  };
}
