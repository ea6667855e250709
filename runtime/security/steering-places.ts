import { skillFileName } from '../../common/records/skill.ts';
import { codingAgentFiles, type InstructionPlace } from '../engines/cli/coding-agent-files.ts';

const codingAgents = Object.values(codingAgentFiles);

const known: InstructionPlace[] = [
  { route: 'AGENTS.md', vendor: 'agents' },
  ...codingAgents.flatMap(({ instructions }) => instructions),
  { route: '.cursorrules', vendor: 'cursor' },
  { route: '.windsurfrules', vendor: 'windsurf' },
  { route: '.clinerules', vendor: 'cline' },
  { route: '.cursor/rules', vendor: 'cursor', names: /\.mdc?$/i },
  { route: '.windsurf/rules', vendor: 'windsurf', names: /\.md$/i },
  { route: '.clinerules', vendor: 'cline', names: /\.md$/i },
];

const isInFolder = ({ route, names }: InstructionPlace) => names !== undefined || route.includes('/');

/** Where a project tells tools its conventions: the files at its top first, then those in folders. */
export const instructionPlaces = [...known.filter((place) => !isInFolder(place)), ...known.filter(isInFolder)];

/** The files and folders whose texts steer an agent that starts in the folder that holds them, or in one above. */
export const steeringPlaces = [
  ...instructionPlaces.map(({ route }) => route),
  ...codingAgents.flatMap(({ settings, settingsAbove }) => [...settings, ...settingsAbove]),
  '.agents',
  '.cursor',
  '.mcp.json',
  '.opencode',
  '.windsurf',
  skillFileName,
];
