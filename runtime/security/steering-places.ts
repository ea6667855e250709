import { skillFileName } from '../../common/records/skill.ts';

/** With `names`, the route is a folder and stands for the files in it that match. */
export const instructionPlaces: { route: string; vendor: string; names?: RegExp }[] = [
  { route: 'AGENTS.md', vendor: 'agents' },
  { route: 'CLAUDE.md', vendor: 'claude' },
  { route: 'GEMINI.md', vendor: 'gemini' },
  { route: '.cursorrules', vendor: 'cursor' },
  { route: '.windsurfrules', vendor: 'windsurf' },
  { route: '.clinerules', vendor: 'cline' },
  { route: '.github/copilot-instructions.md', vendor: 'copilot' },
  { route: '.github/instructions', vendor: 'copilot', names: /\.instructions\.md$/i },
  { route: '.cursor/rules', vendor: 'cursor', names: /\.mdc?$/i },
  { route: '.windsurf/rules', vendor: 'windsurf', names: /\.md$/i },
  { route: '.clinerules', vendor: 'cline', names: /\.md$/i },
];

/** Of coding agents: settings, skills and further instructions that they take from the folder in which they start. */
const settingsPlaces = [
  '.agents',
  '.claude',
  '.codex',
  '.copilot',
  '.cursor',
  '.gemini',
  '.grok',
  '.kimi',
  '.opencode',
  '.windsurf',
  '.github/agents',
  '.github/hooks',
  '.github/skills',
  '.mcp.json',
  'AGENTS.override.md',
  'CLAUDE.local.md',
];

/** The files and folders whose texts steer an agent that starts in the folder that holds them, or in one above. */
export const steeringPlaces = [...instructionPlaces.map(({ route }) => route), ...settingsPlaces, skillFileName];
