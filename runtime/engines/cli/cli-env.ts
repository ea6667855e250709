import { dropUndefined } from '../../../common/columns.ts';
import { keyVariables } from '../../../common/models/providers.ts';
import type { Environment } from '../../outside/addresses.ts';
import { codingAgentFiles } from './coding-agent-files.ts';

const withheld = new Set<string>([
  ...keyVariables,
  ...Object.values(codingAgentFiles).flatMap((files) => files.keyVariables),
]);

/** The environment of every coding CLI. With a provider's key in it, a plan login would silently bill that key. */
export function cliEnv(env: Environment, extra: Environment = {}): NodeJS.ProcessEnv {
  // Windows reads the names without regard to case.
  const kept = Object.entries(env).filter(([name]) => !withheld.has(name.toUpperCase()));
  return { ...Object.fromEntries(kept), ...dropUndefined(extra) };
}

/** A CLI would send its calls of the runtime's tools, and their token, through the machine's proxy. */
export function pastTheProxy(env: Environment): Environment {
  const known = env.no_proxy || env.NO_PROXY;
  const hosts = known === '*' ? known : [known, '127.0.0.1'].filter(Boolean).join();
  return { NO_PROXY: hosts, no_proxy: hosts };
}
