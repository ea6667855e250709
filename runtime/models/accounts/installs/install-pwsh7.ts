import { attempt } from '../../../../common/attempt.ts';
import { envValue } from '../../../../machine/files/platform.ts';
import { pwsh7Dir } from '../../../../machine/processes/powershell.ts';
import { freeDiskBytes } from '../../../storage/free-disk-bytes.ts';
import type { AccountsService } from '../accounts-service.ts';
import { powershellInstall } from './install-commands.ts';
import { type InstallerEnd, runInstaller } from './run-installer.ts';

const destination = String.raw`$env:LOCALAPPDATA\Microsoft\powershell`;

/** Gives the agents' shells PowerShell 7 on a Windows that lacks it, and says whether it did. */
export async function installPwsh7(accounts: AccountsService, platform = process.platform): Promise<boolean> {
  const { env, addresses } = accounts.services.outside;
  if (platform !== 'win32' || accounts.demo || pwsh7Dir(env)) return false;
  const install = {
    ...powershellInstall(`${addresses.pwshInstaller}.ps1`, `-Destination "${destination}"`, `${destination}\\pwsh.exe`),
    env:
      envValue(env, 'POWERSHELL_TELEMETRY_OPTOUT', platform) === undefined ? { POWERSHELL_TELEMETRY_OPTOUT: '1' } : {},
  };
  const end = await runInstaller(accounts, install, 'install:pwsh');
  if (pwsh7Dir(env)) return true;
  const room = freeRoomText(envValue(env, 'LOCALAPPDATA', platform));
  throw new Error(`PowerShell 7's installer ${endText(end)} and left no pwsh.exe${room}`);
}

function endText(end: InstallerEnd): string {
  if (end === 'stopped') return 'was stopped at its time limit';
  return end === undefined ? 'could not start' : `ended with exit code ${end}`;
}

function freeRoomText(folder: string | undefined): string {
  const bytes = folder ? attempt(() => freeDiskBytes(folder)) : undefined;
  return bytes === undefined ? '' : `; ${(bytes / 1e9).toFixed(1)} GB free on the drive of ${folder}`;
}
