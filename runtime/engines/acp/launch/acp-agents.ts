import { type AcpProvider, isAcpProvider } from '../../../../common/models/coding-agents.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { geminiPolicy } from './gemini-policy.ts';
import { geminiSessionFiles } from './gemini-session-files.ts';

/** The name under which an agent knows the runtime's MCP server. */
export const hubServer = 'ostrel';

/** How one agent is started. */
export interface AcpAgentSpec {
  /** The first that the agent's help names is taken, else `fallback`. */
  modeFlags?: string[];
  fallback: string;
  fixedArgs?: string[];
  /** Each with its arguments; used only when the help names the flag. */
  leanFlags?: Record<string, string[]>;
  env?: Record<string, string>;
  systemPromptVariable?: string;
  /** Only what it asks about reaches the gate: rules that make it ask, as a file, and what its model is told of them. */
  policy?: { flag: string; text: string; hint: string };
  /** How long it waits for the answer to a tool call. */
  longestCallMs?: number;
  /** A prompt that was cancelled before the agent acted leaves nothing in the session. */
  forgetsStopped?: boolean;
  silentAuth?: RegExp;
  /** The files and folders in which it keeps a session, below its configuration folder. */
  sessionFiles: ((configDir: string, id: string) => Promise<string[]>) | 'unknown';
  /**
   * For an agent that begins a sign-in unasked when its login is gone, and answers nothing meanwhile. Kept from the
   * browser, it turns to the terminal, which shows in its output.
   */
  ownSignIn?: { withoutBrowser: Record<string, string>; terminalMark: string; methodId: string };
}

const allSetTo = (value: string, names: string[]) => Object.fromEntries(names.map((name) => [name, value]));

/** Set and empty, so that no `.env` file can fill them in: the agent uses the person's Google login. */
const noGoogleKeys = allSetTo('', [
  'GEMINI_API_KEY',
  'GOOGLE_API_KEY',
  'GOOGLE_GENAI_USE_VERTEXAI',
  'GOOGLE_APPLICATION_CREDENTIALS',
  'GOOGLE_CLOUD_LOCATION',
]);

const grokBorrowings = ['CLAUDE', 'CURSOR'].flatMap((from) =>
  ['SKILLS', 'RULES', 'AGENTS', 'MCPS', 'HOOKS'].map((what) => `GROK_${from}_${what}_ENABLED`),
);

export const acpAgents: Record<AcpProvider, AcpAgentSpec> = {
  'gemini-cli': {
    modeFlags: ['--acp', '--experimental-acp'],
    fallback: '--experimental-acp',
    leanFlags: {
      '--allowed-mcp-server-names': ['--allowed-mcp-server-names', hubServer],
      // In a folder that it does not trust, it leaves every MCP server out without a word.
      '--skip-trust': ['--skip-trust'],
    },
    env: noGoogleKeys,
    systemPromptVariable: 'GEMINI_SYSTEM_MD',
    policy: {
      flag: '--policy',
      text: geminiPolicy,
      hint: 'I list and search folders with files.list and files.search, and read files outside my working folder with files.read, all through tools.call.',
    },
    ownSignIn: { withoutBrowser: { NO_BROWSER: 'true' }, terminalMark: '\u001b[?1049h', methodId: 'oauth-personal' },
    forgetsStopped: true,
    longestCallMs: 10 * minuteMs,
    sessionFiles: geminiSessionFiles,
  },
  antigravity: {
    modeFlags: ['acp'],
    fallback: 'acp',
    fixedArgs: ['--process-per-session'],
    env: { ...noGoogleKeys, AGY_ADC_AUTH: '' },
    sessionFiles: 'unknown',
  },
  copilot: {
    modeFlags: ['--acp'],
    fallback: '--acp',
    leanFlags: {
      '--no-custom-instructions': ['--no-custom-instructions'],
      '--disable-builtin-mcps': ['--disable-builtin-mcps'],
      '--no-ask-user': ['--no-ask-user'],
      '--excluded-tools': ['--excluded-tools=web_fetch,task,list_agents,read_agent,write_agent,skill'],
    },
    sessionFiles: 'unknown',
  },
  'kimi-cli': { modeFlags: ['acp'], fallback: 'acp', sessionFiles: 'unknown' },
  'grok-cli': {
    fallback: 'agent',
    fixedArgs: ['stdio'],
    env: {
      GROK_DISABLE_AUTOUPDATER: '1',
      ...allSetTo('0', ['GROK_MEMORY', 'GROK_GOAL', 'GROK_SUBAGENTS', 'GROK_WORKFLOWS', ...grokBorrowings]),
    },
    silentAuth: /^cached[_-]?token$/i,
    sessionFiles: 'unknown',
  },
};

export function acpAgentSpec(provider: string): AcpAgentSpec | undefined {
  return isAcpProvider(provider) ? acpAgents[provider] : undefined;
}

export function acpLaunchArgs(spec: AcpAgentSpec, help: string): string[] {
  const { modeFlags = [], fallback, fixedArgs = [], leanFlags = {} } = spec;
  const lean = Object.entries(leanFlags).flatMap(([flag, args]) => (helpNames(help, flag) ? args : []));
  return [modeFlags.find((flag) => helpNames(help, flag)) ?? fallback, ...fixedArgs, ...lean];
}

export function helpNames(help: string, flag: string): boolean {
  return help.split(/[^\w-]+/).includes(flag);
}
