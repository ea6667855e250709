import { join, resolve } from 'node:path';
import { type PeerMode, peerModes } from '../../common/settings/choices.ts';

export const usage =
  'usage: runtime-cli --data <dir> [--workspace <dir>] [--resources <dir>] [--ui <dir>] [--port <n>] [--peer lan|tailscale|off] [--restore] [--fake] [--log]';

export interface CommandLine {
  dataDir: string;
  resourcesDir: string;
  staticDir: string;
  workspaceDir?: string;
  port?: number;
  peer?: PeerMode;
  /** Puts the newest backup, or copy from before an update, in place of damaged data. */
  restore?: boolean;
  fakeEngine: boolean;
  consoleLog: boolean;
}

const valued = ['data', 'workspace', 'resources', 'ui', 'port', 'peer'];
const plain = ['restore', 'fake', 'log'];

/** The first argument that means nothing here, such as a mistyped one. */
function strangeArgument(args: string[]): string | undefined {
  return args.find((arg, at) => {
    const isValue = valued.includes(args[at - 1]?.slice(2) ?? '') && args[at - 1]?.startsWith('--');
    return !isValue && !(arg.startsWith('--') && [...valued, ...plain].includes(arg.slice(2)));
  });
}

/** Nothing when the arguments call for the usage text. */
export function readCommandLine(args: string[], env: NodeJS.ProcessEnv, installDir: string): CommandLine | undefined {
  if (strangeArgument(args) !== undefined) return undefined;
  const has = (name: string) => args.includes(`--${name}`);
  const argValue = (name: string) => {
    const value = has(name) ? args[args.indexOf(`--${name}`) + 1] : undefined;
    return value?.startsWith('--') ? undefined : value;
  };

  const data = argValue('data');
  const peer = peerModes.find((mode) => mode === argValue('peer'));
  const port = has('port') ? Number(argValue('port') || Number.NaN) : undefined;
  if (!data || (has('peer') && !peer) || Number.isNaN(port)) return undefined;

  const fakeEngine = has('fake');
  const workspace = argValue('workspace') || env.OSTREL_WORKSPACE || (fakeEngine ? join(data, 'workspace') : undefined);
  return {
    dataDir: resolve(data),
    resourcesDir: resolve(argValue('resources') ?? join(installDir, 'resources')),
    staticDir: resolve(argValue('ui') ?? join(installDir, 'ui')),
    workspaceDir: workspace && resolve(workspace),
    port,
    peer,
    restore: has('restore'),
    fakeEngine,
    consoleLog: has('log'),
  };
}
