import { OstrelError } from '../../../../common/errors.ts';
import { cliPrograms, type InstallableCli } from '../../../../common/models/providers.ts';
import type { AccountsService } from '../accounts-service.ts';
import { type InstallCommand, installScriptCommand, npmInstallCommand, npmPackages } from './install-commands.ts';
import { runInstaller } from './run-installer.ts';

const failed = (name: string) => `Could not install ${name}. Check your connection and try again.`;

const failureTexts: Record<InstallableCli, string> = {
  claude: failed('Claude Code'),
  codex: failed('Codex'),
  'gemini-cli': failed('Gemini CLI'),
  antigravity: failed('Google Antigravity'),
  'grok-cli': failed('Grok Build'),
  'kimi-cli': `${failed('Kimi Code')} On Windows, Kimi Code also needs Git for Windows (gitforwindows.org).`,
};

const nodeMissingText = 'Gemini CLI needs Node.js 20 or newer. Install it from nodejs.org, then try again.';

/** Tries the vendor's script, then npm. False when the program was there already. */
export async function installProviderCli(
  accounts: AccountsService,
  provider: InstallableCli,
  limitMs?: number,
): Promise<boolean> {
  const { finder, outside } = accounts.services;
  const isThere = async () => !!(await finder.find(cliPrograms[provider], { force: true }));
  const installs = async (command: InstallCommand) => {
    const end = await runInstaller(accounts, command, `install:${provider}`, limitMs);
    finder.clear();
    return end === 0 && isThere();
  };
  if (await isThere()) return false;
  if (accounts.demo) throw new OstrelError('unavailable', 'The demo does not install programs.');

  const script = installScriptCommand(provider, outside.addresses, process.platform);
  if (script && (await installs(script))) return true;
  const npmPackage = npmPackages[provider];
  const npm = npmPackage && (await finder.find('npm', { force: true }));
  if (npm && (await installs(npmInstallCommand(npm, npmPackage, process.platform)))) return true;
  throw new OstrelError('unavailable', provider === 'gemini-cli' && !npm ? nodeMissingText : failureTexts[provider]);
}
