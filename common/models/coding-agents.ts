/** What pages and runtime know of a coding agent, whose plan is used through the program of its maker. */
interface CodingAgent {
  /** Also an account's default label. */
  name: string;
  program: string;
  /**
   * "acp" runs whatever speaks the Agent Client Protocol. Another protocol takes an engine of its own: begin it with
   * `runtime/engines/contract/engine.ts`, and add it to `engineKinds`.
   */
  engine: 'claude' | 'codex' | 'acp';
  /** By a command that the page follows, by one that talks to the person in a terminal, or by a request of the protocol. */
  signIn: 'command' | 'terminal' | 'protocol';
  /** The variable that leads the program to the login of one account. Without one, it knows only the PC's own. */
  homeVariable: string | undefined;
  /** Whether Tamsel can install the program. */
  installs: boolean;
}

/** In the order of their rows in the settings. What else must be known of a new one, tsc names from here. */
export const codingAgents = {
  claude: {
    name: 'Claude Code',
    program: 'claude',
    engine: 'claude',
    signIn: 'command',
    homeVariable: 'CLAUDE_CONFIG_DIR',
    installs: true,
  },
  codex: {
    name: 'Codex',
    program: 'codex',
    engine: 'codex',
    signIn: 'command',
    homeVariable: 'CODEX_HOME',
    installs: true,
  },
  antigravity: {
    name: 'Google Antigravity',
    program: 'agy',
    engine: 'acp',
    signIn: 'protocol',
    homeVariable: undefined,
    installs: true,
  },
  'grok-cli': {
    name: 'Grok Build',
    program: 'grok',
    engine: 'acp',
    signIn: 'terminal',
    homeVariable: 'GROK_HOME',
    installs: true,
  },
  'kimi-cli': {
    name: 'Kimi Code',
    program: 'kimi',
    engine: 'acp',
    signIn: 'terminal',
    homeVariable: 'KIMI_CODE_HOME',
    installs: true,
  },
  'gemini-cli': {
    name: 'Gemini CLI',
    program: 'gemini',
    engine: 'acp',
    signIn: 'protocol',
    homeVariable: 'GEMINI_CLI_HOME',
    installs: true,
  },
  copilot: {
    name: 'Copilot CLI',
    program: 'copilot',
    engine: 'acp',
    signIn: 'terminal',
    homeVariable: undefined,
    installs: false,
  },
} as const satisfies Record<string, CodingAgent>;

export type CliProvider = keyof typeof codingAgents;

/** Those of whom `Field` says `Value`. */
export type AgentsWith<Field extends keyof CodingAgent, Value extends CodingAgent[Field]> = {
  [Id in CliProvider]: (typeof codingAgents)[Id][Field] extends Value ? Id : never;
}[CliProvider];

export type AcpProvider = AgentsWith<'engine', 'acp'>;
export type InstallableCli = AgentsWith<'installs', true>;

export const cliProviders = Object.keys(codingAgents) as CliProvider[];

export const installableClis = cliProviders.filter((id): id is InstallableCli => codingAgents[id].installs);

export function isCliProvider(provider: string): provider is CliProvider {
  return Object.hasOwn(codingAgents, provider);
}

export function isAcpProvider(provider: string): provider is AcpProvider {
  return isCliProvider(provider) && codingAgents[provider].engine === 'acp';
}

/** Otherwise its program knows only the PC's one login. */
export function ownHomeProvider(provider: string): boolean {
  return isCliProvider(provider) && codingAgents[provider].homeVariable !== undefined;
}

export function signsInByTerminal(provider: string): boolean {
  return isCliProvider(provider) && codingAgents[provider].signIn === 'terminal';
}
