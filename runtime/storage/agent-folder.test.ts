import { join } from 'node:path';
import { expect, test } from 'vitest';
import { agentSkillsDir } from './agent-folder.ts';

test('an id names a folder only when it cannot lead anywhere else', () => {
  expect(agentSkillsDir('data', '1.1.2')).toBe(join('data', 'agents', '1.1.2', 'skills'));
  for (const id of ['', '.', 'a..b', 'a/b', 'a\\b', 'c:', 'a\n']) {
    expect(() => agentSkillsDir('data', id)).toThrow('Invalid agent folder.');
  }
});
