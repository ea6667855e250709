import { OstrelError } from '../../../../common/errors.ts';
import { codingAgents, type InstallableCli } from '../../../../common/models/coding-agents.ts';
import type { AccountsService } from '../accounts-service.ts';
import { type InstallCommand, installScriptCommand, npmInstallCommand, programInstalls } from './install-commands.ts';
import { runInstaller } from './run-installer.ts';

const nodeMissingText = 'Gemini CLI needs Node.js 20 or newer. Install it from nodejs.org, then try again.';

/** Tries the vendor's script, then npm. False when the program was there already. */
export async function installProviderCli(
  accounts: AccountsService,
  provider: InstallableCli,
  limitMs?: number,
): Promise<boolean> {
  const { finder, outside } = accounts.services;
  const isThere = async () => !!(await finder.find(codingAgents[provider].program, { force: true }));
  const installs = async (command: InstallCommand) => {
    const end = await runInstaller(accounts, command, `install:${provider}`, limitMs);
    finder.clear();
    return end === 0 && isThere();
  };
  if (await isThere()) return false;
  if (accounts.demo) throw new OstrelError('unavailable', 'The demo does not install programs.');

  const script = installScriptCommand(provider, outside.addresses, process.platform);
  if (script && (await installs(script))) return true;
  const { npmPackage } = programInstalls[provider];
  const npm = npmPackage && (await finder.find('npm', { force: true }));
  if (npm && (await installs(npmInstallCommand(npm, npmPackage, process.platform)))) return true;
  throw new OstrelError('unavailable', provider === 'gemini-cli' && !npm ? nodeMissingText : failureText(provider));
}

function failureText(provider: InstallableCli): string {
  const text = `Could not install ${codingAgents[provider].name}. Check your connection and try again.`;
  return provider === 'kimi-cli'
    ? `${text} On Windows, Kimi Code also needs Git for Windows (gitforwindows.org).`
    : text;
}
