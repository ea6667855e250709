import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { runOfProof } from '../security/agent-proof.ts';
import { agentIdentityEnv } from './agent-child-env.ts';
import { cliLauncherTexts } from './launcher-texts.ts';

test('the shell launcher passes odd paths and arguments on as they are', () => {
  const { ot = '' } = cliLauncherTexts(
    { executable: '/bin/echo', entry: `/it's $HOME/ot.mjs`, folder: '/d/bin' },
    'linux',
  );
  const printed = execFileSync('/bin/sh', ['-c', ot, 'ot', 'a  *'], { encoding: 'utf8', env: {} });
  expect(printed).toBe(`/it's $HOME/ot.mjs a  *\n`);
});

test('on Windows a path on the launcher’s drive is relative, and "%" is doubled only for cmd', () => {
  const launch = { executable: 'C:\\100%\\node.exe', entry: 'D:\\app\\ot.mjs', folder: 'C:\\data\\bin' };
  const texts = cliLauncherTexts(launch, 'win32');
  expect(texts['ot.cmd']).toContain('\n"%~dp0..\\..\\100%%\\node.exe" "D:\\app\\ot.mjs" %*\n');
  expect(texts.ot).toContain(`\nexec "$d"'/../../100%/node.exe' 'D:/app/ot.mjs' "$@"\n`);
});

test('a child gets its own agent’s identity and never an inherited one', () => {
  const inherited = { Path: 'C:\\bin', tamsel_agent: 'other', TAMSEL_AGENT_PROOF: 'theirs' };
  expect(agentIdentityEnv(inherited, undefined, 'win32')).toEqual({ Path: 'C:\\bin' });
  const { TAMSEL_AGENT, TAMSEL_AGENT_PROOF } = agentIdentityEnv(inherited, { agentId: 'a1', runId: 'run_1' }, 'win32');
  expect([TAMSEL_AGENT, runOfProof('a1', TAMSEL_AGENT_PROOF)]).toEqual(['a1', 'run_1']);
});
