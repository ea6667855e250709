import { expect, test } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import type { ClaudeOptions } from '../claude-cli.ts';
import { ClaudeState } from '../engine-state.ts';
import { runTurn } from './run-turn.ts';

test('a turn never waits for a command that runs on, also when the session cannot be copied', async () => {
  const account = { id: 'a' };
  const transcriptsDir = tempFolder();
  const finder = { find: async () => ({ command: 'claude' }) };
  const state = new ClaudeState({ finder, transcriptsDir, accountsRoots: [] } as unknown as ClaudeOptions);
  const request = { account, agentId: 'ben', runId: 'r', cwd: '/', signal: new AbortController().signal };
  const ref = '11111111-1111-4111-8111-111111111111';
  const left = { names: ['Dev server'] };
  state.sessions.ran(request as never, ref, '2', { exited: new Promise(() => {}), left } as never);
  const session = { ref, generation: 1 };
  expect(await runTurn(state, { ...request, session } as never)).toMatchObject({
    error: { details: { rebase: true } },
  });
});
