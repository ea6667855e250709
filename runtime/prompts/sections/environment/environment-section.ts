import { hostname, release, version } from 'node:os';
import { attempt } from '../../../../common/attempt.ts';
import { brief } from '../../../../common/text/cut-text.ts';
import { languageName } from '../../../../common/text/language-name.ts';
import { asLines } from '../../../../common/text/wording.ts';
import { pwsh7Dir } from '../../../../machine/processes/powershell.ts';
import { legendFor } from '../../../numbers/legend.ts';
import type { Services } from '../../../services.ts';
import type { Reader } from '../../../visibility/readers.ts';
import type { Reach } from '../reach.ts';
import { browserPlacesLine, folderLines, screenLines, webLine, windowLine } from './reach-lines.ts';
import { shellLine } from './shell-line.ts';

interface OsFacts {
  platform: NodeJS.Platform;
  version: string;
  release: string;
  hostName: string;
}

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
    ...screenLines(services, reach),
    browserPlacesLine(services, reach),
    windowLine(services),
    'My instructions are all in this prompt; an AGENTS.md or CLAUDE.md in a folder is a file I read when its content helps.',
  ]);
}

function osFacts(): OsFacts {
  return { platform: process.platform, version: attempt(version) ?? '', release: release(), hostName: hostname() };
}

function osName({ platform, version, release }: OsFacts): string {
  if (platform === 'win32') return `${version || 'Windows'} (${release})`;
  if (platform === 'darwin') return `macOS (Darwin ${release})`;
  return `${platform === 'linux' ? 'Linux' : version || platform} ${release}`;
}
