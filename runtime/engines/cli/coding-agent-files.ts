import type { CliProvider } from '../../../common/models/coding-agents.ts';

/** A file by whose words tools work. With `names`, the route is a folder and stands for the files in it that match. */
export interface InstructionPlace {
  route: string;
  /** The tool that reads such a file. */
  vendor: string;
  names?: RegExp;
}

/** What a coding agent's program reads and keeps on the disk. An empty list says that there is nothing of the kind. */
interface CodingAgentFiles {
  /** Besides AGENTS.md, the texts that it takes from the folder in which it works. */
  instructions: InstructionPlace[];
  /**
   * Settings, skills and whatever else it obeys there. Any of the team may write into that folder, and such a file can
   * name commands to run, or a server to send the login to.
   */
  settings: string[];
  /** Those that it also takes from the folders above. */
  settingsAbove: string[];
  /** Besides the keys of model services, the variables whose key or login it would use, and bill, in place of the plan's. */
  keyVariables: string[];
  /** Its own folder in the person's home. */
  configFolder: string | 'unknown';
  /** In that folder. The first one's stamp counts. */
  loginFiles: string[];
  /** Where its installer puts the program, but for the usual places. "~" is the person's home. */
  installedIn: string[];
}

export const codingAgentFiles: Record<CliProvider, CodingAgentFiles> = {
  claude: {
    instructions: [{ route: 'CLAUDE.md', vendor: 'claude' }],
    settings: ['.claude', 'CLAUDE.local.md'],
    settingsAbove: [],
    keyVariables: [],
    configFolder: '.claude',
    loginFiles: ['.credentials.json'],
    installedIn: [],
  },
  codex: {
    instructions: [],
    settings: ['.codex', 'AGENTS.override.md'],
    settingsAbove: [],
    keyVariables: [],
    configFolder: '.codex',
    loginFiles: ['auth.json'],
    installedIn: [],
  },
  antigravity: {
    instructions: [],
    settings: ['.gemini'],
    settingsAbove: [],
    keyVariables: [],
    configFolder: 'unknown',
    loginFiles: [],
    installedIn: [],
  },
  'grok-cli': {
    instructions: [],
    settings: ['.grok'],
    settingsAbove: [],
    keyVariables: ['GROK_CODE_XAI_API_KEY', 'GROK_AUTH', 'GROK_AUTH_PATH'],
    configFolder: '.grok',
    loginFiles: ['auth.json'],
    installedIn: ['$GROK_BIN_DIR', '~/.grok/bin'],
  },
  'kimi-cli': {
    instructions: [],
    settings: ['.kimi'],
    settingsAbove: [],
    keyVariables: [],
    configFolder: 'unknown',
    loginFiles: [],
    installedIn: ['$KIMI_INSTALL_DIR/bin', '~/.kimi-code/bin'],
  },
  'gemini-cli': {
    instructions: [{ route: 'GEMINI.md', vendor: 'gemini' }],
    settings: ['.gemini'],
    settingsAbove: ['.env', '.gemini/.env'],
    keyVariables: [],
    configFolder: '.gemini',
    loginFiles: ['oauth_creds.json', 'google_accounts.json'],
    installedIn: [],
  },
  copilot: {
    instructions: [
      { route: '.github/copilot-instructions.md', vendor: 'copilot' },
      { route: '.github/instructions', vendor: 'copilot', names: /\.instructions\.md$/i },
    ],
    settings: ['.copilot', '.github/agents', '.github/hooks', '.github/skills'],
    settingsAbove: [],
    keyVariables: [],
    configFolder: 'unknown',
    loginFiles: [],
    installedIn: [],
  },
};
