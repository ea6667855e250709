import type { CommandResult } from '../imap/imap-command.ts';
import type { ImapConnection } from '../imap/imap-connection.ts';
import { decodeFolderName } from '../imap/imap-strings.ts';
import { flagList, imapText } from '../imap/response-values.ts';
import { MailError } from './mail-error.ts';

export type FolderRole = 'inbox' | 'drafts' | 'sent' | 'trash' | 'junk' | 'archive' | 'all' | 'flagged';

export interface MailFolder {
  /** For agents. */
  name: string;
  /** Exactly as the server calls it. */
  wire: string;
  delimiter?: string;
  use?: FolderRole;
  selectable: boolean;
}

/** A folder by the name that an agent gives it, or by what it is for. */
export type FolderWish = string | { role: FolderRole };

const maxFolders = 1000;

const flaggedRoles = new Map<string, FolderRole>([
  ['\\DRAFTS', 'drafts'],
  ['\\SENT', 'sent'],
  ['\\TRASH', 'trash'],
  ['\\JUNK', 'junk'],
  ['\\ARCHIVE', 'archive'],
  ['\\ALL', 'all'],
  ['\\FLAGGED', 'flagged'],
]);

/** For servers that do not say which folder is which. */
const usualNames: { role: FolderRole; names: string }[] = [
  { role: 'drafts', names: 'draft|drafts|entwürfe|entwuerfe|brouillons|borradores|bozze|concepten' },
  {
    role: 'sent',
    names:
      'sent|sent items|sent messages|sent mail|gesendet|gesendete objekte|gesendete elemente|' +
      'gesendete nachrichten|envoyés|envoyes|enviados|inviata|verzonden',
  },
  {
    role: 'trash',
    names:
      'trash|deleted|deleted items|deleted messages|bin|papierkorb|gelöscht|geloescht|gelöschte objekte|' +
      'gelöschte elemente|geloeschte objekte|geloeschte elemente|corbeille|papelera|cestino|prullenbak',
  },
  {
    role: 'junk',
    names:
      'junk|junk e-mail|junk email|spam|bulk mail|spamverdacht|unerwünscht|unerwuenscht|' +
      'courrier indésirable|courrier indesirable',
  },
  { role: 'archive', names: 'archive|archives|archiv|archivo|archivio|archief' },
];

/** What agents may call a folder by its role. */
const roleWords = new Map<string, FolderRole>(
  Object.entries({
    inbox: 'inbox',
    drafts: 'drafts',
    draft: 'drafts',
    sent: 'sent',
    trash: 'trash',
    bin: 'trash',
    deleted: 'trash',
    junk: 'junk',
    spam: 'junk',
    archive: 'archive',
    'all mail': 'all',
  }),
);

export function listFolders(connection: ImapConnection): Promise<CommandResult> {
  const saysRoles = connection.has('LIST-EXTENDED') && connection.has('SPECIAL-USE');
  return connection.command(['LIST "" "*"', ...(saysRoles ? ['RETURN (SPECIAL-USE)'] : [])]);
}

export function readFolders({ untagged }: CommandResult): MailFolder[] {
  const folders = untagged
    .filter(({ type }) => type === 'LIST')
    .slice(0, maxFolders)
    .flatMap(({ values: [flagValue, delimiter, name] }): MailFolder | [] => {
      const wire = imapText(name);
      if (!wire) return [];
      const flags = flagList(flagValue).map((flag) => flag.toUpperCase());
      const isInbox = wire.toUpperCase() === 'INBOX';
      const use = isInbox ? 'inbox' : flags.map((flag) => flaggedRoles.get(flag)).find(Boolean);
      return {
        name: isInbox ? 'INBOX' : decodeFolderName(wire),
        wire,
        delimiter: imapText(delimiter),
        use,
        selectable: !flags.includes('\\NOSELECT') && !flags.includes('\\NONEXISTENT'),
      };
    });
  // "Clients/Meyer/Trash" is the person's own: the mailbox's lies further up.
  for (const folder of folders.toSorted((one, other) => depthOf(one) - depthOf(other))) {
    if (folder.use || !folder.selectable) continue;
    const role = usualRole(folder);
    if (!folders.some(({ use }) => use === role)) folder.use = role;
  }
  return folders;
}

/** By its name, by its name in other letters, or by what it is for. */
export function findFolder(folders: readonly MailFolder[], name: string): MailFolder | undefined {
  const wanted = name.trim();
  const lower = wanted.toLowerCase();
  const role = roleWords.get(lower);
  const ofRole = (use: FolderRole | undefined) => (use ? folders.find((folder) => folder.use === use) : undefined);
  return (
    folders.find((folder) => folder.name === wanted) ??
    folders.find((folder) => folder.name.toLowerCase() === lower) ??
    ofRole(role) ??
    (role === 'archive' ? ofRole('all') : undefined)
  );
}

export function withRole(folders: readonly MailFolder[], role: FolderRole): MailFolder | undefined {
  return folders.find(({ use, selectable }) => use === role && selectable);
}

export function wishedFolder(folders: readonly MailFolder[], wish: FolderWish): MailFolder {
  const found = typeof wish === 'string' ? findFolder(folders, wish) : withRole(folders, wish.role);
  if (found) return found;
  const name = typeof wish === 'string' ? wish.trim().slice(0, 80) : wish.role;
  throw new MailError(`There is no folder "${name}" – call folders for the list.`);
}

/** Some servers keep every folder inside the inbox. */
function depthOf({ name, delimiter = '/' }: MailFolder): number {
  const parts = name.split(delimiter);
  return parts.length - Number(parts[0]?.toUpperCase() === 'INBOX');
}

function usualRole({ name, delimiter = '/' }: MailFolder): FolderRole | undefined {
  const last = name.split(delimiter).at(-1)?.toLowerCase() ?? '';
  return usualNames.find(({ names }) => names.split('|').includes(last))?.role;
}
