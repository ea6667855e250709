import type { InstallableCli } from '../../../../common/models/coding-agents.ts';
import type { CliExecutable } from '../../../engines/cli/run-cli.ts';
import type { Addresses, Environment } from '../../../outside/addresses.ts';

export interface InstallCommand {
  command: string;
  args: string[];
  /** Variables that the installer gets besides the runtime's. */
  env?: Environment;
}

interface ProgramInstall {
  script?: VendorScript;
  npmPackage?: string;
}

interface VendorScript {
  address: Extract<keyof Addresses, `${string}Installer`>;
  shell: 'bash' | 'sh';
  channel?: string;
  env?: Environment;
  /** The file that must be there afterwards on Windows, as PowerShell spells it. */
  leaves?: string;
}

/** The vendor's script is tried first. */
export const programInstalls: Record<InstallableCli, ProgramInstall> = {
  claude: {
    script: {
      address: 'claudeInstaller',
      shell: 'bash',
      channel: 'stable',
      leaves: String.raw`$env:USERPROFILE\.local\bin\claude.exe`,
    },
  },
  codex: {
    script: {
      address: 'codexInstaller',
      shell: 'sh',
      env: { CODEX_NON_INTERACTIVE: '1' },
      leaves: String.raw`$env:LOCALAPPDATA\Programs\OpenAI\Codex\bin\codex.exe`,
    },
    npmPackage: '@openai/codex@latest',
  },
  antigravity: {
    script: {
      address: 'antigravityInstaller',
      shell: 'bash',
      leaves: String.raw`$env:LOCALAPPDATA\agy\bin\agy.exe`,
    },
  },
  'grok-cli': { script: { address: 'grokInstaller', shell: 'bash' }, npmPackage: '@xai-official/grok@latest' },
  'kimi-cli': { script: { address: 'kimiInstaller', shell: 'bash' } },
  'gemini-cli': { npmPackage: '@google/gemini-cli@latest' },
};

/** Nothing for a CLI whose vendor publishes no script. */
export function installScriptCommand(
  provider: InstallableCli,
  addresses: Addresses,
  platform: NodeJS.Platform,
): InstallCommand | undefined {
  const { script } = programInstalls[provider];
  if (!script) return undefined;
  const { address, shell, channel, env, leaves } = script;
  if (platform === 'win32') return { ...powershellInstall(`${addresses[address]}.ps1`, channel, leaves), env };
  // The address is an argument, so that nothing in it is read as a command. No redirect may leave HTTPS.
  const line = `set -o pipefail; curl -fsSL --proto =https --url "$1" | ${shell}${channel ? ` -s ${channel}` : ''}`;
  return { command: '/bin/bash', args: ['-c', line, 'install', `${addresses[address]}.sh`], env };
}

export function powershellInstall(url: string, scriptArgs = '', leaves?: string): InstallCommand {
  const lines = [
    "$ErrorActionPreference = 'Stop'",
    "$ProgressPreference = 'SilentlyContinue'",
    `& ([ScriptBlock]::Create((Invoke-RestMethod '${url.replace(/['‘’‚‛]/g, '$&$&')}'))) ${scriptArgs}`.trim(),
    ...(leaves ? [`if (-not (Test-Path -LiteralPath "${leaves}")) { exit 1 }`] : []),
  ];
  return { command: 'powershell.exe', args: ['-NoProfile', '-NonInteractive', '-Command', lines.join('; ')] };
}

export function npmInstallCommand(npm: CliExecutable, name: string, platform: NodeJS.Platform): InstallCommand {
  const install = ['install', '-g', name];
  // A batch file cannot be started without a shell.
  return platform === 'win32' && /\.cmd$/i.test(npm.command)
    ? { command: 'cmd.exe', args: ['/d', '/s', '/c', 'npm', ...install] }
    : { command: npm.command, args: [...npm.prefixArgs, ...install] };
}
