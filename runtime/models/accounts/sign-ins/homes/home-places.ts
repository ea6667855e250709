import { join } from 'node:path';
import { codingAgents, isCliProvider } from '../../../../../common/models/coding-agents.ts';
import { codingAgentFiles } from '../../../../engines/cli/coding-agent-files.ts';
import type { Environment } from '../../../../outside/addresses.ts';
import type { Outside } from '../../../../outside/outside.ts';

/** Without a home: the PC's own login. */
export interface LoginPlace {
  provider: string;
  home?: string;
}

/** The variables that lead a CLI to an account's home. */
export function cliHomeEnv({ provider, home }: LoginPlace): Environment {
  const variable = isCliProvider(provider) && codingAgents[provider].homeVariable;
  if (!variable || !home) return {};
  // Gemini CLI's encrypted storage is one for the whole PC.
  return { [variable]: home, ...(provider === 'gemini-cli' && { GEMINI_FORCE_ENCRYPTED_FILE_STORAGE: 'false' }) };
}

export function cliConfigDir({ provider, home }: LoginPlace, outside: Outside): string | undefined {
  if (!home) return defaultCliHome(provider, outside);
  return provider === 'gemini-cli' ? join(home, '.gemini') : home;
}

export function defaultCliHome(provider: string, { env, home }: Outside): string | undefined {
  if (!isCliProvider(provider)) return undefined;
  const { configFolder } = codingAgentFiles[provider];
  if (configFolder === 'unknown') return undefined;
  const { homeVariable } = codingAgents[provider];
  // Gemini CLI's variable names the folder that stands for the person's home.
  const elsewhere = provider !== 'gemini-cli' && homeVariable && env[homeVariable];
  return elsewhere || join(home, configFolder);
}

/** On macOS, Claude Code keeps its login in the keychain. */
export function loginFiles(provider: string, platform = process.platform): string[] {
  if (!isCliProvider(provider) || (provider === 'claude' && platform === 'darwin')) return [];
  return codingAgentFiles[provider].loginFiles;
}
