import { joined } from '../../../../common/text/wording.ts';
import type { PosixShell } from './detect-posix-shell.ts';

/** How the shells of a Windows PC mangle text, and where its bash is when Git's does not run. */
export function shellLine({
  pwsh7,
  shellExec,
  bash,
}: {
  pwsh7: boolean;
  shellExec: boolean;
  bash?: PosixShell;
}): string {
  return joined(' ', [
    "Shells here: Python runs in UTF-8 (PYTHONUTF8=1) and finds the person's packages (tzdata …); `python -I` leaves both out, so my own scripts run as plain python and with -I I add -X utf8.",
    pwsh7
      ? `My shell ${shellExec ? 'and shell.exec are' : 'is'} PowerShell 7: text piped into programs and written by Set-Content stays UTF-8.`
      : `PowerShell is Windows PowerShell 5.1: Get-Content and Set-Content read and write ANSI unless I pass -Encoding utf8, and text piped into a program arrives as ASCII (ä becomes ?) unless $OutputEncoding is UTF-8 – ${shellExec ? 'shell.exec sets it; ' : ''}in my engine's own PowerShell a command that pipes such text starts with $OutputEncoding=[Text.UTF8Encoding]::new($false). Windows PowerShell 5.1 hands a program its arguments without their inner double quotes, so code with quotes reaches python or node whole from a file.`,
    bash && bashNote(bash),
  ]);
}

function bashNote({ kind, gitBash, distro }: PosixShell): string {
  if (gitBash !== 'blocked' && gitBash !== 'failed') return '';
  const cause =
    gitBash === 'blocked'
      ? 'Git Bash is blocked here by Smart App Control (exit 0xC0E90002)'
      : 'Git Bash does not start here';
  return kind === 'wsl'
    ? `${cause}; bash runs in WSL instead – \`wsl.exe -d ${distro} -e bash -c '…'\`, where C:\\ is /mnt/c.`
    : `${cause} and WSL has no Linux distribution, so no bash runs on this PC – my commands are PowerShell.`;
}
