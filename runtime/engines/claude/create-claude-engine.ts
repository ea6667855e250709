import { agentChildEnv } from '../../ot/agent-child-env.ts';
import type { Services } from '../../services.ts';
import { accountsDirs, claudeTranscriptsDir, engineCwdDir, enginePromptsDir } from '../../storage/data-paths.ts';
import { commandRefusal } from '../../tools/shell/command-refusal.ts';
import { ClaudeEngine } from './claude-engine.ts';

export function createClaudeEngine(services: Services): ClaudeEngine {
  const { supervisor, finder, clock, outside, paths, managedPaths, log } = services;
  return new ClaudeEngine({
    supervisor,
    finder,
    clock,
    outside,
    env: agentChildEnv(services),
    cwd: engineCwdDir(paths),
    promptsDir: enginePromptsDir(paths),
    transcriptsDir: claudeTranscriptsDir(paths),
    accountsRoots: accountsDirs(paths),
    security: () => ({
      gate: services.security,
      commandRefusal: (command, cwd) => commandRefusal(services, command, { cwd }),
    }),
    managed: managedPaths,
    lifecycle: (note, about) => log.info(note, about),
  });
}
