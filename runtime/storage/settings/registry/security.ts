import { appKey, permissionLabels, securityModes } from '../../../../common/security/security-settings.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { normalizeHost } from '../../../../common/web-hosts.ts';
import { choice, isLine, section } from './builders.ts';
import { type KeyDefinition, rejectSetting, type Way } from './definitions.ts';

type Capability = keyof typeof permissionLabels;

/** No agent changes this section, by whatever way. */
const persons: Way = { sent: 'nowhere' };

const maxItems = 50;
const maxItemLength = 1024;
const hostName = /^(?:[a-z0-9][a-z0-9-]{0,62}(?:\.[a-z0-9][a-z0-9-]{0,62})*|[0-9a-f:]+)$/;

/** Each gives an item as it is stored, or the empty text for one that is not allowed. */
const listKinds = {
  'absolute folder paths'(item: string): string {
    const path = item.trim();
    const root = /^(?:[a-z]:[\\/]|\\\\|[\\/])/i.exec(path)?.[0];
    return root ? root + withoutEnd(path.slice(root.length), /[\\/]/) : '';
  },
  'host names'(item: string): string {
    const host = normalizeHost(item);
    return hostName.test(host) ? host : '';
  },
  'app names': appKey,
};

function chosen<Key extends string>(key: Key, about: string, kind: keyof typeof listKinds): KeyDefinition<Key> {
  const allowed = `a list of up to ${maxItems} ${kind}`;
  const stored = (item: unknown) => (isLine(maxItemLength)(item) ? listKinds[kind](String(item)) : '');
  return {
    key,
    way: persons,
    about,
    type: 'array',
    grows: false,
    allowed,
    schema: { maxItems, items: { type: 'string', maxLength: maxItemLength } },
    check(value, path) {
      const items = Array.isArray(value) && value.length <= maxItems ? value.map(stored) : undefined;
      return items?.every(Boolean) ? [...new Set(items)] : rejectSetting(path, allowed);
    },
  };
}

function permission<Key extends Capability, Option extends string>(key: Key, meaning: string, options: Option[]) {
  return choice(key, persons, `${permissionLabels[key]}: ${meaning}`, options);
}

function yesOrAsk<Key extends Capability>(key: Key, modes = 'Secure mode') {
  const meaning = `yes = the team does it on its own, ask = the app asks you before each time (${modes})`;
  return permission(key, meaning, ['yes', 'ask']);
}

const bothModes = 'Secure mode, and Trust AI mode too';

// No key has a default here: which one holds depends on the mode, and `securitySettings` fills it in.
export const security = section({
  key: 'security',
  title: 'Security – how far the agents may go on this PC',
  notes: [
    'Shown here to read. It changes only in Settings › Security: an edit in this file is undone and kept in settings.rejected.json.',
    'null = what the mode sets by itself. No mode means trust.',
  ],
  optional: true,
  keys: [
    choice(
      'mode',
      persons,
      'trust = Trust AI mode, the agents work wherever their tasks need; secure = Secure mode, the switches below decide and spending money is closed',
      securityModes,
    ),
    permission('read', "all = anywhere, chosen = only the agent's own places and readFolders (Secure mode)", [
      'all',
      'chosen',
    ]),
    chosen('readFolders', 'Folders that are open for reading', 'absolute folder paths'),
    permission('write', "all = anywhere, chosen = only the agent's own places and writeFolders (Secure mode)", [
      'all',
      'chosen',
    ]),
    chosen('writeFolders', 'Folders that are open for changes', 'absolute folder paths'),
    yesOrAsk('commands'),
    permission(
      'web',
      'yes = all sites, chosen = those in webDomains, ask = the app asks for each new site (Secure mode)',
      ['yes', 'chosen', 'ask'],
    ),
    chosen('webDomains', 'Sites that are open, each with its subdomains', 'host names'),
    permission(
      'computer',
      'yes = all apps, chosen = those in computerApps, ask = the app asks you first (Secure mode)',
      ['yes', 'chosen', 'ask'],
    ),
    chosen('computerApps', 'Apps that the agents may operate', 'app names'),
    yesOrAsk('phone'),
    yesOrAsk('message', bothModes),
    yesOrAsk('publish', bothModes),
    yesOrAsk('accounts'),
    yesOrAsk('setup'),
    yesOrAsk('team'),
    yesOrAsk('money', bothModes),
    permission('otherPcs', 'yes or null = taken, ask = the app asks you first, no = refused', ['yes', 'ask', 'no']),
    permission('pcUse', 'shared or null = you work on it too, team = only the agents do', ['shared', 'team']),
    permission(
      'feedback',
      'yes = they send it on their own, ask = the app asks you first, no = never, null = as set for message (Trust AI mode; never in Secure mode)',
      ['yes', 'ask', 'no'],
    ),
  ],
});
