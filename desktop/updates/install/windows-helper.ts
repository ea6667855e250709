import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { win32 } from 'node:path';
import type { HelperLaunch } from './helper-launch.ts';

interface WindowsUpdate {
  pid: number;
  installer: string;
  /** Its SHA-512 in hex. Missing for a build that the person brought. */
  sum?: string;
  exe: string;
  log: string;
  /** What starts this company again. */
  args: string[];
  now?: number;
}

const { dirname, join } = win32;

export function windowsHelper({ pid, installer, sum, exe, log, args, now = Date.now() }: WindowsUpdate): HelperLaunch {
  const attempt = randomUUID();
  const folder = dirname(installer);
  const lock = join(tmpdir(), 'tamsel-update.lock');
  return {
    command: 'cmd.exe',
    args: ['/d', '/c', 'start "" /b cmd.exe /d /c .\\update-helper.cmd'],
    cwd: folder,
    verbatim: true,
    handoff: true,
    quitReadyLine: `runtime stopped; update quitting: ${attempt}`,
    script: { file: join(folder, 'update-helper.cmd'), text: windowsScript },
    lock,
    env: {
      TAMSEL_UPDATE_ATTEMPT: attempt,
      TAMSEL_UPDATE_REQUESTED_AT: String(now),
      TAMSEL_UPDATE_MAIN_LOG: join(dirname(log), 'main.log'),
      TAMSEL_UPDATE_PID: String(pid),
      TAMSEL_UPDATE_INSTALLER: installer,
      ...(sum && { TAMSEL_UPDATE_SHA512: sum }),
      TAMSEL_UPDATE_SETUP: join(folder, 'tamsel-update-setup.exe'),
      TAMSEL_UPDATE_EXE: exe,
      TAMSEL_UPDATE_DIR: dirname(exe),
      TAMSEL_UPDATE_LOG: log,
      TAMSEL_UPDATE_ARGS: args.map(quoted).join(' '),
      TAMSEL_UPDATE_LOCK: lock,
    },
  };
}

/** Neither a path nor a company's id holds a quote. */
const quoted = (arg: string) => (/^[\w=.:\\/-]+$/.test(arg) ? arg : `"${arg}"`);

/** Ends with 0 when the app has ended, 4 when it had let go of everything but had to be stopped, else 3. */
const waitForApp = [
  `$ErrorActionPreference='Stop'`,
  '$id=[int]$env:TAMSEL_UPDATE_PID',
  '$app=Get-Process -Id $id -ErrorAction SilentlyContinue',
  'if(-not $app){exit 0}',
  'try{$handle=$app.Handle}catch{if(Get-Process -Id $id -ErrorAction SilentlyContinue){exit 3};exit 0}',
  '$asked=[DateTimeOffset]::FromUnixTimeMilliseconds([long]$env:TAMSEL_UPDATE_REQUESTED_AT).UtcDateTime',
  'if($app.StartTime.ToUniversalTime() -gt $asked){exit 3}',
  'if($app.WaitForExit(45000)){exit 0}',
  'if($app.Path -ne $env:TAMSEL_UPDATE_EXE){exit 3}',
  `$line='[main] runtime stopped; update quitting: '+$env:TAMSEL_UPDATE_ATTEMPT`,
  'if(-not (Select-String -LiteralPath $env:TAMSEL_UPDATE_MAIN_LOG -Pattern $line -SimpleMatch -Quiet)){exit 3}',
  `& ($env:SystemRoot+'\\System32\\taskkill.exe') /PID $id /T /F | Out-Null`,
  'if($app.WaitForExit(3000)){exit 4}',
  'exit 3',
].join(';');

/** The download may have lain where others write for days. */
const checkInstaller =
  'if((Get-FileHash -Algorithm SHA512 -LiteralPath $env:TAMSEL_UPDATE_INSTALLER).Hash -ne $env:TAMSEL_UPDATE_SHA512){exit 1}';

/** Windows asks about files that it takes for downloads. */
const prepare = 'Unblock-File -LiteralPath $env:TAMSEL_UPDATE_INSTALLER';

const powershell = (command: string) => `"%powershell%" -NoProfile -NonInteractive -Command "${command}"`;

/** All paths come in variables, so that no name can become a command. */
const windowsScript = `@echo off
setlocal DisableDelayedExpansion
set "powershell=%SystemRoot%\\System32\\WindowsPowerShell\\v1.0\\powershell.exe"
set failed=
call :note "helper started; waiting for the app (pid %TAMSEL_UPDATE_PID%) to end"
${powershell(waitForApp)}
set waited=%ERRORLEVEL%
if "%waited%"=="0" goto ended
if "%waited%"=="4" goto stopped
if not defined TAMSEL_UPDATE_AFTER rmdir "%TAMSEL_UPDATE_LOCK%"
call :note "the app still runs after 45 s; update left for the next try"
exit 3

:stopped
call :note "the drained app did not exit; its process tree was stopped"

:ended
if defined TAMSEL_UPDATE_AFTER goto after
if exist "%TAMSEL_UPDATE_INSTALLER%" goto install
call :note "the installer is missing; update left for the next try"
rmdir "%TAMSEL_UPDATE_LOCK%"
set failed=1
goto start

:install
if not defined TAMSEL_UPDATE_SHA512 goto whole
${powershell(checkInstaller)}
if "%ERRORLEVEL%"=="0" goto whole
call :note "the installer is not the released one; update left for the next try"
rmdir "%TAMSEL_UPDATE_LOCK%"
set failed=1
goto start

:whole
call :note "app ended; installer starts"
${powershell(prepare)}
set linked=
set "setup=%TAMSEL_UPDATE_INSTALLER%"
if /i "%TAMSEL_UPDATE_SETUP%"=="%TAMSEL_UPDATE_INSTALLER%" goto setup
if exist "%TAMSEL_UPDATE_SETUP%" del /f /q "%TAMSEL_UPDATE_SETUP%"
mklink /H "%TAMSEL_UPDATE_SETUP%" "%TAMSEL_UPDATE_INSTALLER%" >nul 2>nul
if errorlevel 1 goto unlinked
set linked=1
set "setup=%TAMSEL_UPDATE_SETUP%"
call :note "the installer runs as tamsel-update-setup.exe"
goto setup

:unlinked
call :note "no setup-named link; the installer runs under its own name"

:setup
start "" /wait "%setup%" --updated /S
set code=%ERRORLEVEL%
call :note "installer ended (exit code %code%)"
if defined linked del /f /q "%TAMSEL_UPDATE_SETUP%"
rmdir "%TAMSEL_UPDATE_LOCK%"
if "%code%"=="0" goto start
set failed=1
call :note "INSTALL FAILED: the setup ended with exit code %code%; the installed version starts again"
goto start

:after
call :note "app ended; another company installs this update, this one starts after it"
set looks=0
:look
if not exist "%TAMSEL_UPDATE_LOCK%\\" goto start
if %looks% geq 600 goto late
set /a looks+=1
ping -n 2 127.0.0.1 >nul
goto look

:late
call :note "the other install still runs after 10 min; this company starts anyway"

:start
if exist "%TAMSEL_UPDATE_EXE%" goto open
call :note "the app file is missing after the install; nothing to start"
exit 1

:open
start "" /d "%TAMSEL_UPDATE_DIR%" "%TAMSEL_UPDATE_EXE%" %TAMSEL_UPDATE_ARGS% --updated
if defined failed goto same
call :note "new version started"
exit 0

:same
call :note "the installed version started again; the update did not land"
exit 2

:note
>>"%TAMSEL_UPDATE_LOG%" echo %DATE% %TIME% %~1
exit /b 0
`.replaceAll('\n', '\r\n');
