import { OstrelError, throwUnavailable } from '../../../../common/errors.ts';
import { cliEnv } from '../../../engines/cli/cli-env.ts';
import type { Services } from '../../../services.ts';
import { GitRunner } from './git-runner.ts';

const runners = new WeakMap<Services, GitRunner>();

/** The one runner of a container, so that its bounds and queues hold for everybody: what changes a repository runs inside its `serial`. */
export function gitFor(services: Services): GitRunner {
  const { paths, outside } = services;
  const mayRunPrograms = () => services.security.current().commands === 'yes';
  // A repository's filters are programs, which agents can set: they get no provider's key.
  const runner = runners.get(services) ?? new GitRunner({ paths, env: cliEnv(outside.env), mayRunPrograms });
  runners.set(services, runner);
  return runner;
}

export async function gitReady(services: Services): Promise<GitRunner> {
  const git = gitFor(services);
  const { ok, text } = await git.version();
  if (!text) throw new OstrelError('timeout', 'Git did not answer (git --version). Try again.');
  if (!ok) throwUnavailable(`Git 2.31 or newer is needed (found ${text.replace(/^git version /, '')}).`);
  return git;
}
