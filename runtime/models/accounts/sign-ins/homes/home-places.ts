import { join } from 'node:path';
import type { Environment } from '../../../../outside/addresses.ts';
import type { Outside } from '../../../../outside/outside.ts';

/** Without a home: the PC's own login. */
export interface LoginPlace {
  provider: string;
  home?: string;
}

const homeVariables: Partial<Record<string, string>> = {
  codex: 'CODEX_HOME',
  claude: 'CLAUDE_CONFIG_DIR',
  'gemini-cli': 'GEMINI_CLI_HOME',
  'kimi-cli': 'KIMI_CODE_HOME',
  'grok-cli': 'GROK_HOME',
};

/** Google Antigravity and Copilot CLI know only the PC's one login. */
export function ownHomeProvider(provider: string): boolean {
  return Object.hasOwn(homeVariables, provider);
}

/** The variables that lead a CLI to an account's home. */
export function cliHomeEnv({ provider, home }: LoginPlace): Environment {
  const variable = homeVariables[provider];
  if (!variable || !home) return {};
  // Gemini CLI's encrypted storage is one for the whole PC.
  return { [variable]: home, ...(provider === 'gemini-cli' && { GEMINI_FORCE_ENCRYPTED_FILE_STORAGE: 'false' }) };
}

export function defaultCliHome(provider: string, { env, home }: Outside): string | undefined {
  if (provider === 'codex') return env.CODEX_HOME || join(home, '.codex');
  if (provider === 'claude') return env.CLAUDE_CONFIG_DIR || join(home, '.claude');
  if (provider === 'grok-cli') return env.GROK_HOME || join(home, '.grok');
  return provider === 'gemini-cli' ? join(home, '.gemini') : undefined;
}

export function cliConfigDir({ provider, home }: LoginPlace, outside: Outside): string | undefined {
  if (!home) return defaultCliHome(provider, outside);
  return provider === 'gemini-cli' ? join(home, '.gemini') : home;
}

/** The first file's stamp counts. On macOS, Claude Code keeps its login in the keychain. */
export function loginFiles(provider: string, platform = process.platform): string[] {
  if (provider === 'codex' || provider === 'grok-cli') return ['auth.json'];
  if (provider === 'claude') return platform === 'darwin' ? [] : ['.credentials.json'];
  return provider === 'gemini-cli' ? ['oauth_creds.json', 'google_accounts.json'] : [];
}
