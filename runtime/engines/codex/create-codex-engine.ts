import { guarded } from '../../../machine/log/log.ts';
import { agentChildEnv } from '../../ot/agent-child-env.ts';
import type { Services } from '../../services.ts';
import { engineCwdDir } from '../../storage/data-paths.ts';
import { commandRefusal } from '../../tools/shell/command-refusal.ts';
import { CodexEngine } from './codex-engine.ts';

export function createCodexEngine(services: Services): CodexEngine {
  const { supervisor, finder, outside, clock, log } = services;
  return new CodexEngine({
    supervisor,
    finder,
    outside,
    clock,
    cwd: engineCwdDir(services.paths),
    version: services.host.app.version,
    env: agentChildEnv(services),
    managed: services.managedPaths,
    rewriteWorker: new URL('rewrite-worker.js', import.meta.url),
    security: () => services.security,
    commandRefusal: (command, cwd) => commandRefusal(services, command, { cwd }),
    onLimits: (id, limits) => guarded(log, 'limits update failed', () => services.accounts.updateLimits(id, limits)),
    log: (message, fields) => log.warn(message, fields),
  });
}
