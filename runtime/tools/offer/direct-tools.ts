import type { Mode } from '../../../common/records/mode.ts';
import type { EngineCaps } from '../../engines/contract/engine.ts';
import type { Services } from '../../services.ts';
import { surfaceTools } from './availability.ts';
import { learnedTools } from './learned-tools.ts';
import { matchesToolPatterns } from './tool-patterns.ts';

const everyday = [
  'chat.read',
  'chat.direct',
  'tasks.*',
  'memory.write',
  'knowledge.*',
  'agents.list',
  'ui.help',
  ...surfaceTools,
];

/** What an engine with tools of its own already has. */
const hands = ['files.*', 'shell.exec', 'web.*'];
/** What it lacks without a shell. */
const shellWork = ['files.read', 'files.list', 'files.search', 'shell.exec'];

const byWorkspace: Record<string, string[]> = {
  browser: ['browser.*'],
  web: ['browser.open', 'browser.act', 'browser.screenshot'],
  computer: ['computer.*'],
  video: ['media.look', 'media.view', 'media.image', 'media.video'],
};

const byCategory: Record<string, string[]> = {
  'personal-assistant': ['calendar.list'],
};

/** Which tools are sent whole with every model call: those that the mode's work nearly always needs, and the learned ones. */
export function directTools(services: Services, agentId: string, mode: Mode, { ownTools, noShell }: EngineCaps) {
  const patterns = [
    ...everyday,
    ...(ownTools ? [] : hands),
    ...(noShell ? shellWork : []),
    ...(byWorkspace[mode.workspace ?? ''] ?? []),
    ...(Object.hasOwn(byCategory, mode.category) ? (byCategory[mode.category] ?? []) : []),
    ...mode.tools.filter((pattern) => !/[!*]/.test(pattern)),
    ...learnedTools(services, agentId),
  ];
  return (name: string) => matchesToolPatterns(name, patterns);
}
