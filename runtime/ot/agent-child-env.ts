import type { Environment } from '../outside/addresses.ts';
import { agentProof } from '../security/agent-proof.ts';
import type { Services } from '../services.ts';
import { childEnv } from './child-env.ts';
import { installLauncher, launcherDir } from './launcher.ts';
import { otVariables } from './variables.ts';

/** A turn, by which the `ot` of its programs is known. */
interface CallingTurn {
  agentId: string;
  runId: string;
}

/**
 * The environment of every program that runs for an agent: its `ot` is on the PATH and calls as that agent in that turn. With
 * another one, it would speak as the person.
 */
export function agentChildEnv(
  services: Pick<Services, 'paths' | 'host' | 'outside'>,
  turn?: CallingTurn,
  platform = process.platform,
): Environment {
  const { data } = services.paths;
  const env = { ...agentIdentityEnv(services.outside.env, turn, platform), [otVariables.data]: data };
  const withOt = installLauncher(services, platform) ? withFirstOnPath(env, launcherDir(data), platform) : env;
  return childEnv(withOt, platform);
}

/** An identity that the runtime itself inherited is never passed on. */
export function agentIdentityEnv(env: Environment, turn?: CallingTurn, platform = process.platform): Environment {
  const { agent, proof } = otVariables;
  const others = Object.entries(env).filter(([name]) => ![agent, proof].some((one) => isNamed(name, one, platform)));
  return {
    ...Object.fromEntries(others),
    ...(turn && { [agent]: turn.agentId, [proof]: agentProof(turn.agentId, turn.runId) }),
  };
}

function withFirstOnPath(env: Environment, folder: string, platform: NodeJS.Platform): Environment {
  const name = Object.keys(env).find((key) => isNamed(key, 'PATH', platform)) ?? 'PATH';
  const separator = platform === 'win32' ? ';' : ':';
  const others = (env[name] ?? '').split(separator).filter((entry) => entry && entry !== folder);
  return { ...env, [name]: [folder, ...others].join(separator) };
}

function isNamed(name: string, wanted: string, platform: NodeJS.Platform): boolean {
  return (platform === 'win32' ? name.toUpperCase() : name) === wanted;
}
