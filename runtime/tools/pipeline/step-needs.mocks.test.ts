import { expect, test, vi } from 'vitest';
import { absolutePath } from '../../../machine/files/real-path.ts';
import { workspacePath } from '../files/workspace-paths.ts';
import type { ToolContext } from '../tool-context.ts';
import type { ToolDefinition } from '../tool-definition.ts';
import { reversibleEffect } from '../tool-effect.ts';
import { stepNeeds } from './step-needs.ts';

vi.mock('node:path', async () => {
  const { win32 } = await vi.importActual<typeof import('node:path')>('node:path');
  return { ...win32, default: win32 };
});

const workspace = 'C:\\data\\workspace';
const split = { cwd: `${workspace}\\.worktrees\\site\\menu`, worktree: true };

test.each([
  ['menu.txt', `${split.cwd}\\menu.txt`],
  ['C:..\\..\\..\\..\\settings.json', 'C:\\data\\settings.json'],
  ['\\keys.txt', 'C:\\keys.txt'],
])('on Windows the gate judges %s of a part as the place where its tool acts', (path, place) => {
  const context = { services: { paths: { workspace } }, split } as unknown as ToolContext;
  const tool = { needs: { gate: 'write', files: ['path'] } } as unknown as ToolDefinition;
  const [need] = stepNeeds(tool, { path }, reversibleEffect('Write'), context);
  expect(absolutePath(need?.path ?? '', workspace)).toBe(place);
  expect(workspacePath(context, path)).toBe(place);
});
