import { hostname, release, version } from 'node:os';
import { attempt } from '../../../../common/attempt.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { languageName } from '../../../../common/text/language-name.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { asLines, joined } from '../../../../common/text/wording.ts';
import { pathsOf } from '../../../../machine/files/platform.ts';
import { pwsh7Dir } from '../../../../machine/processes/powershell.ts';
import { legendFor } from '../../../numbers/legend.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { homeWorkspace } from '../../../storage/workspace/choose-workspace.ts';
import { hasTakenFiles } from '../../../storage/workspace/taken-files.ts';
import type { Reader } from '../../../visibility/readers.ts';
import type { Reach } from '../reach.ts';
import type { PosixShell } from './detect-posix-shell.ts';

const maxNotesChars = 600;

/** What an agent knows of its machine. It changes only with the PC, the settings or the agent's tools. */
export function environmentSection(services: Services, reach: Reach, reader: Reader, os = osFacts()): string {
  const { settings, outside, posixShell } = services;
  const profile = attempt(() => settings.get().profile);
  const notes = reader.isOwner ? brief(profile?.notes ?? '', maxNotesChars) : '';
  const shells = () =>
    shellLine({
      pwsh7: pwsh7Dir(outside.env) !== undefined,
      shellExec: reach.tools.has('shell.exec'),
      bash: posixShell.last(),
    });
  return asLines([
    '## My environment',
    `This PC: ${osName(os)}${reader.isOwner ? `, named "${os.hostName}"` : ''} – I run inside the Tamsel system on it, whose language is set to ${languageName(profile?.language)}.`,
    attempt(() => legendFor(services, reader, (tool) => reach.tools.has(tool))),
    os.platform === 'win32' && shells(),
    notes && `How the person wants to be spoken to (profile.notes, kept by us agents): ${notes}`,
    ...folderLines(services, reach, reader, os.platform),
    webLine(reach),
    ...screenLines(services, reach, reader),
    browserPlacesLine(services, reach, reader),
    windowLine(services),
    'My instructions are all in this prompt; an AGENTS.md or CLAUDE.md in a folder is a file I read when its content helps.',
  ]);
}

interface OsFacts {
  platform: NodeJS.Platform;
  version: string;
  release: string;
  hostName: string;
}

function osFacts(): OsFacts {
  return { platform: process.platform, version: attempt(version) ?? '', release: release(), hostName: hostname() };
}

/** How the shells of a Windows PC mangle text, and where its bash is when Git's does not run. */
function shellLine({ pwsh7, shellExec, bash }: { pwsh7: boolean; shellExec: boolean; bash?: PosixShell }): string {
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

function osName({ platform, version, release }: OsFacts): string {
  if (platform === 'win32') return `${version || 'Windows'} (${release})`;
  if (platform === 'darwin') return `macOS (Darwin ${release})`;
  return `${platform === 'linux' ? 'Linux' : version || platform} ${release}`;
}

function folderLines(
  services: Services,
  { tools, caps }: Reach,
  { isOwner }: Reader,
  platform: NodeJS.Platform,
): string[] {
  const { paths, outside, security } = services;
  const inData = (entry: string) => pathsOf(platform).join(paths.data, entry);
  const readsFiles = caps.ownTools || ['files.read', 'files.list', 'files.search'].some((name) => tools.has(name));
  const search =
    !caps.ownTools && tools.has('files.search') && security.current().read === 'all'
      ? ' – files.search without a path searches the workspace, then this folder'
      : '';
  const find = tools.has('knowledge.find') ? ' knowledge.find finds a note by the names and words of a job.' : '';
  return presentTexts([
    `Workspace: ${paths.workspace} – the team's working folder (projects and the files I make).`,
    isOwner &&
      hasTakenFiles(services) &&
      `${homeWorkspace(outside.home)} is another company's workspace now. What I used there is copied to ours, under the same names.`,
    isOwner && readsFiles && outside.home && `The person's own files: ${outside.home} and its folders${search}.`,
    isOwner &&
      readsFiles &&
      `Data folder: ${paths.data} – the Tamsel system's own files (settings.json, theme.css, agents' SYSTEM.md, skills, prompts); ${inData(dataEntries.readme)} maps them.`,
    tools.has('files.delete') &&
      "Deleting: files.delete takes each exact path as it is, shows with dryRun what would go and refuses company data, browser profiles and the app; a shell's rd /s, del /s, Remove-Item -Recurse or rm -rf splits an unquoted path at its spaces.",
    `Memory: ${inData('memory')} – what we have learned and saved: people, partners, places, their rules and wishes, and how work is done here; one Markdown note per subject, in folders.${find}`,
  ]);
}

function webLine({ tools, caps, ownSearch }: Reach): string {
  const ending = tools.has('web.fetch') ? ', web.fetch reads one.' : '.';
  if (ownSearch) return `Web: ${ownSearch} (my engine's own search) finds current pages${ending}`;
  if (tools.has('web.search')) {
    return `Web: web.search ${caps.ownTools ? 'through tools.call finds pages' : 'finds pages (title, link, snippet)'}${ending}`;
  }
  return tools.has('web.fetch') ? 'Web: web.fetch reads a page whose address I know.' : '';
}

function screenLines({ host }: Services, { tools }: Reach, { isOwner }: Reader): string[] {
  const names = [...tools];
  const browser = names.some((name) => name.startsWith('browser.') && name !== 'browser.show');
  const computer = names.some((name) => name.startsWith('computer.'));
  if (!browser) return computer ? ["Screen: computer.* operates this PC's screen, mouse and keyboard."] : [];
  const how = isOwner
    ? `${host.sideBrowser ? '' : ' in my own profile'} (the person can watch and take over)`
    : ' in a browser apart, without my own tabs and sign-ins, which nobody can watch';
  const browses = `Screen: browser.* browses websites${how}`;
  if (computer) return [`${browses}, computer.* operates this PC's screen, mouse and keyboard.`];
  return [`${browses}${isOwner ? "; the person's own browsers on this screen keep their logins and autofill" : ''}.`];
}

/** Where browser tools work beside the agent's own browser, on a PC whose window has websites. */
function browserPlacesLine({ host }: Services, { tools }: Reach, { isOwner }: Reader): string {
  const names = [...tools];
  if (!host.sideBrowser || !names.some((name) => name.startsWith('browser.') && name !== 'browser.show')) return '';
  const chat =
    "chat: this chat's area in the side pane – I put this chat's work there, so everyone here finds it and works along";
  if (!isOwner) return `Browser, where: ${chat}; own: the browser apart.`;
  const places = [
    chat,
    'global: the person\'s own pane, theirs across all chats; a login the person makes in one of these tabs holds in both. What the person has open there is what they mean by "here" or "this page": browser.tabs names it',
    'own: my own browser, with the logins I made in it',
    ...(names.some((name) => name.startsWith('computer.'))
      ? [
          "chrome (browser.open): the person's own Chrome (or Edge) on this PC – their profile and logins; I work in that window with computer.*",
        ]
      : []),
  ];
  return `Browser, where: ${places.join('; ')}.`;
}

/** What people ask an agent for when they do not find it in the app. */
function windowLine({ host }: Services): string {
  const saved = host.sideBrowser ? '; what they download there lies in downloads/personal in the workspace' : '';
  return `In the app, the person opens the side pane by the button at the top right${saved}. A new agent is made under Team › Add › Agent.`;
}
