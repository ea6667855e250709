import type { GateCapability } from '../../../common/security/security-settings.ts';

interface PermissionRules {
  /** It acts outside the app: it may fill in a secret, whether it says so or not. */
  outside: boolean;
  /** It may remove files, or write over them. */
  files: boolean;
  // And in turns that others' words woke:
  /** Who may order such a step: how agents work, and who they are, is the owner's alone. */
  orderedBy: 'anybody' | 'owner';
  /** For whom the owner may allow it for good. What binds them towards others is not for mail, which anybody may write. */
  always: 'for everybody' | 'not for mail' | 'not for outsiders' | 'never';
  /** Whom it reaches, or costs. Within the company, only an address in it can lead to somebody. */
  reaches: 'nobody' | 'company' | 'others';
}

const inside = { outside: false, files: false } as const;
const outside = { outside: true, files: false } as const;
const forEverybody = { orderedBy: 'anybody', always: 'for everybody', reaches: 'nobody' } as const;
const ownerOrders = { orderedBy: 'owner', always: 'for everybody', reaches: 'company' } as const;

/** What a step under each permission may do, whatever it says of itself. */
export const permissionRules: Readonly<Record<GateCapability, PermissionRules>> = {
  read: { ...inside, ...forEverybody },
  write: { outside: false, files: true, ...forEverybody },
  commands: { outside: true, files: true, orderedBy: 'anybody', always: 'not for outsiders', reaches: 'company' },
  web: { ...outside, ...forEverybody },
  computer: { ...outside, ...forEverybody, always: 'not for outsiders' },
  phone: { ...outside, ...forEverybody, always: 'not for outsiders' },
  message: { ...inside, orderedBy: 'anybody', always: 'not for mail', reaches: 'others' },
  publish: { ...inside, orderedBy: 'anybody', always: 'not for mail', reaches: 'others' },
  accounts: { ...inside, ...forEverybody, always: 'not for mail' },
  setup: { ...inside, ...ownerOrders },
  team: { ...inside, ...ownerOrders },
  money: { ...inside, orderedBy: 'anybody', always: 'never', reaches: 'others' },
  otherPcs: { ...inside, ...forEverybody },
  feedback: { ...inside, ...forEverybody },
};
