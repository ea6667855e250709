export const securityModes = ['trust', 'secure'] as const;

export type SecurityMode = (typeof securityModes)[number];

export const permissionCategories = [
  'read',
  'write',
  'commands',
  'web',
  'computer',
  'phone',
  'message',
  'publish',
  'accounts',
  'setup',
  'team',
  'money',
] as const;

export type PermissionCategory = (typeof permissionCategories)[number];

/** What a step can need of the gate. */
export type GateCapability = PermissionCategory | 'otherPcs' | 'feedback';

type YesOrAsk = 'yes' | 'ask';
/** The others have choices of their own. */
type Switches = Record<Exclude<PermissionCategory, 'read' | 'write' | 'web' | 'computer'>, YesOrAsk>;

export interface SecuritySettings extends Switches {
  mode: SecurityMode;
  read: 'all' | 'chosen';
  readFolders: string[];
  write: 'all' | 'chosen';
  writeFolders: string[];
  web: YesOrAsk | 'chosen';
  webDomains?: string[];
  computer: YesOrAsk | 'chosen';
  computerApps: string[];
  otherPcs?: YesOrAsk | 'no';
  pcUse?: 'shared' | 'team';
  feedback?: YesOrAsk | 'no';
}

export const permissionLabels: Readonly<Record<GateCapability | 'general' | 'captcha' | 'pcUse', string>> = {
  general: 'When to check with you',
  captcha: `Bot checks ("I'm not a robot")`,
  read: 'Reading files',
  write: 'Changing and deleting files',
  commands: 'Running commands',
  web: 'Web',
  computer: 'Operating apps on this PC',
  phone: 'Operating your phone',
  message: 'Messages to other people',
  publish: 'Publishing',
  accounts: 'Accounts, sign-ins and passwords',
  setup: "Tamsel's own setup",
  team: 'Hiring and changing agents',
  money: 'Spending money',
  otherPcs: 'Calls from agents on other PCs',
  pcUse: 'Who uses this PC',
  feedback: "Feedback from agents to Tamsel's maker",
};

/** What stands below them on the settings page. */
export const permissionHints: Readonly<Record<GateCapability, string>> = {
  read: "Files outside the team's own folders",
  write: 'Changing, creating and deleting files outside its own folders',
  commands: 'PowerShell, Bash and other shells',
  web: 'Browsing, searching and downloading',
  computer: "Mouse and keyboard in other apps – never Tamsel's own window",
  phone: 'Your linked phone',
  message: 'E-mail, chats and comments to people outside the company',
  publish: 'Social media, websites, releases',
  accounts: 'Signing in, new accounts, stored passwords',
  setup: "Settings, other agents' instructions, shared skills, themes",
  team: 'Hiring, changing and archiving agents',
  money: 'Stored cards, and buttons that pay or order',
  otherPcs: 'Tools and files that agents on other PCs use on this PC',
  feedback:
    'An agent reports what fails in Tamsel, in its own words, which may tell what you were doing; only the maker reads it. You see each picture first, and say whether it goes. No = nothing is sent. Your Feedback button is separate.',
};

/** The steps before which the app asks the person, in an agent's own words. */
export const askedBefore: Readonly<Record<GateCapability, string>> = {
  read: 'each file elsewhere',
  write: 'each change elsewhere',
  commands: 'each command',
  web: 'each search, page or download',
  computer: 'each app I operate',
  phone: 'each use of it',
  message: 'each message',
  publish: 'each post',
  accounts: 'each sign-in, new account or use of a stored password',
  setup: "each change to the settings, other agents' instructions, shared skills, modes, prompts or the theme",
  team: 'each hire, change or archive of an agent',
  money:
    'each payment it can see (stored card data, a pay or order button it recognises in its browser; any other payment I ask them about myself)',
  otherPcs: 'each one runs here',
  feedback: "each report to Tamsel's maker",
};

/** With what the summaries of steps begin, alone or behind their place: a question goes on with it, "Mara wants to print …". */
export const stepVerbs: Readonly<Record<GateCapability, string>> = {
  read: 'Find List Listen Look Read Search',
  write: 'Append Copy Delete Discard Edit Merge Move Rename Save Write',
  commands: 'Boot Install Run Start Stop',
  web: 'Download Open',
  computer: 'Click Close Drag Enter Lock Press Scroll Show Take Type Wait',
  phone: 'Call Clear Disable Disconnect Enable Force-stop Pair Swipe Tap Turn Uninstall',
  message: 'Answer Ask Mark Receive Reply Send',
  publish: 'Publish Rate Share',
  accounts: 'Connect Export Use',
  setup: 'Add Change Check Create Record Update',
  team: 'Archive Hire',
  money: 'Book Cancel',
  otherPcs: 'Reach',
  feedback: 'Report',
};

export function defaultSecurity(mode: SecurityMode): SecuritySettings {
  const trusts = mode === 'trust';
  const reach = trusts ? 'all' : 'chosen';
  const step = trusts ? 'yes' : 'ask';
  return {
    mode,
    read: reach,
    readFolders: [],
    write: reach,
    writeFolders: [],
    commands: step,
    web: trusts ? 'yes' : 'chosen',
    computer: step,
    computerApps: [],
    phone: step,
    message: step,
    publish: step,
    accounts: step,
    setup: step,
    team: 'yes',
    money: step,
  };
}

/** How an app is named in `computerApps`. */
export function appKey(name: string): string {
  return name
    .trim()
    .toLowerCase()
    .replace(/\.exe$/, '');
}
