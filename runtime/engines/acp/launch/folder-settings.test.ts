import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { holdsAgentSettings } from './folder-settings.ts';

test.each([
  ['what it obeys in its working folder', 'copilot', 'shop/site/.github/hooks', true],
  ['what another agent obeys', 'grok-cli', 'shop/site/.github/hooks', false],
  ['what it also takes from above', 'gemini-cli', 'shop/.gemini/.env', true],
  ["the person's own, above every folder", 'gemini-cli', '.gemini/.env', false],
] as const)('%s', (_, agent, settings, holds) => {
  const home = tempFolder();
  const folder = join(home, 'shop/site');
  for (const path of [folder, join(home, settings)]) mkdirSync(path, { recursive: true });
  expect(holdsAgentSettings(agent, folder, join(home, '.data/aside'))).toBe(holds);
});
