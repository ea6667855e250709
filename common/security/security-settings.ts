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
