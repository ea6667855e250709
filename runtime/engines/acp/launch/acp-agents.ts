import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { asObject, asText, tryParseJson } from '../../../../common/json.ts';
import { type AcpProvider, isAcpProvider } from '../../../../common/models/coding-agents.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { readFile } from '../../../../machine/files/open-file.ts';

/**
 * By itself Gemini CLI reads, searches the web and runs `cat` without asking, and its subagents and skills act where
 * no question reaches the runtime. With these rules it keeps only the tools that the gate can judge, and asks for each.
 * Its searches and listings are not among them: they name no path in their question, and reach the folder in which it
 * keeps every agent's conversations.
 * A shell rule without a pattern would give way to its list of commands that it holds to be harmless.
 */
const geminiPolicy = `[[rule]]
toolName = "run_shell_command"
argsPattern = "command"
decision = "ask_user"
priority = 999

[[rule]]
toolName = ["run_shell_command", "read_file", "write_file", "replace", "web_fetch", "google_web_search", "mcp_*"]
decision = "ask_user"
priority = 998

[[rule]]
toolName = "*"
decision = "deny"
priority = 997
`;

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
  /**
   * Only what it asks about reaches the gate: rules that make it ask, as a file, and what its model is told of them. Where it
   * takes none, it asks by its own.
   */
  policy: { flag: string; text: string; hint: string } | 'its own';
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
    policy: 'its own',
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
    policy: 'its own',
    sessionFiles: 'unknown',
  },
  'kimi-cli': { modeFlags: ['acp'], fallback: 'acp', policy: 'its own', sessionFiles: 'unknown' },
  'grok-cli': {
    fallback: 'agent',
    fixedArgs: ['stdio'],
    env: {
      GROK_DISABLE_AUTOUPDATER: '1',
      ...allSetTo('0', ['GROK_MEMORY', 'GROK_GOAL', 'GROK_SUBAGENTS', 'GROK_WORKFLOWS', ...grokBorrowings]),
    },
    policy: 'its own',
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

/** What Gemini CLI keeps of a session, below its folder for the working folder of that session. */
async function geminiSessionFiles(configDir: string, id: string): Promise<string[]> {
  const root = join(configDir, 'tmp');
  const found = await Promise.all(
    (await namesIn(root)).map(async (project) => {
      const folder = join(root, project);
      const chats = join(folder, 'chats');
      const [log, outputs] = [
        join(folder, 'logs', `session-${id}.jsonl`),
        join(folder, 'tool-outputs', `session-${id}`),
      ];
      // The name of a chat ends with the first part of the id, which another session may share.
      const named = (await namesIn(chats)).filter((name) => name.includes(`-${id.slice(0, 8)}.json`));
      const own = await Promise.all(
        named.map(async (name) => ((await idIn(join(chats, name))) === id ? [join(chats, name)] : [])),
      );
      return [...own.flat(), join(chats, id), log, outputs, join(folder, id)];
    }),
  );
  return found.flat();
}

async function idIn(path: string): Promise<string> {
  const text = await readFile(path, 'utf8').catch(() => '');
  return asText(asObject(tryParseJson(text) ?? tryParseJson(text.split('\n', 1)[0] ?? '')).sessionId);
}

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}
