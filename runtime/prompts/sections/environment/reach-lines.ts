import { presentTexts } from '../../../../common/text/present-texts.ts';
import { pathsOf } from '../../../../machine/files/platform.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { homeWorkspace } from '../../../storage/workspace/choose-workspace.ts';
import { hasTakenFiles } from '../../../storage/workspace/taken-files.ts';
import type { Reader } from '../../../visibility/readers.ts';
import type { Reach } from '../reach.ts';

export function folderLines(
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

export function webLine({ tools, caps, ownSearch }: Reach): string {
  const ending = tools.has('web.fetch') ? ', web.fetch reads one.' : '.';
  if (ownSearch) return `Web: ${ownSearch} (my engine's own search) finds current pages${ending}`;
  if (tools.has('web.search')) {
    return `Web: web.search ${caps.ownTools ? 'through tools.call finds pages' : 'finds pages (title, link, snippet)'}${ending}`;
  }
  return tools.has('web.fetch') ? 'Web: web.fetch reads a page whose address I know.' : '';
}

export function screenLines({ host }: Services, { tools }: Reach): string[] {
  const names = [...tools];
  const browser = names.some((name) => name.startsWith('browser.') && name !== 'browser.show');
  const computer = names.some((name) => name.startsWith('computer.'));
  if (!browser) return computer ? ["Screen: computer.* operates this PC's screen, mouse and keyboard."] : [];
  const browses = `Screen: browser.* browses websites${host.sideBrowser ? '' : ' in my own profile'} (the person can watch and take over)`;
  return computer
    ? [`${browses}, computer.* operates this PC's screen, mouse and keyboard.`]
    : [`${browses}; the person's own browsers on this screen keep their logins and autofill.`];
}

/** Where browser tools work beside the agent's own browser, on a PC whose window has websites. */
export function browserPlacesLine({ host }: Services, { tools }: Reach): string {
  const names = [...tools];
  if (!host.sideBrowser || !names.some((name) => name.startsWith('browser.') && name !== 'browser.show')) return '';
  const places = [
    "chat: this chat's area in the side pane – I put this chat's work there, so everyone here finds it and works along",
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
export function windowLine({ host }: Services): string {
  const saved = host.sideBrowser ? '; what they download there lies in downloads/personal in the workspace' : '';
  return `In the app, the person opens the side pane by the button at the top right${saved}. A new agent is made under Team › Add › Agent.`;
}
