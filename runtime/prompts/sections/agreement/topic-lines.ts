import { allowedWebDomains } from '../../../../common/security/effective-security.ts';
import type {
  GateCapability,
  PermissionCategory,
  SecuritySettings,
} from '../../../../common/security/security-settings.ts';
import { permissionLabels } from '../../../../common/security/security-settings.ts';
import type { SecurityTopic } from '../../../../common/security/security-topics.ts';

const requestPhrases: Record<GateCapability, string> = {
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

const openPlaces = {
  read: "the team's own folders: the workspace and its projects, the company's data folder (not its keys, secrets, sign-ins or database), the app's resources and the company's own temp folder (my shells' TEMP; not the PC's shared temp)",
  write:
    "the team's own folders: the workspace and its projects (not its shared skills), my home and the memory in the company's data folder, and the company's own temp folder (my shells' TEMP; not the PC's shared temp)",
};

/** The labels of the settings page speak to the person; a few read differently for an agent. */
export function topicLabel(topic: SecurityTopic | GateCapability, name: string): string {
  if (topic === 'phone') return `Operating ${name}'s phone`;
  if (topic === 'message') return 'Messages to people outside the company';
  return topic === 'web' ? 'The web' : permissionLabels[topic];
}

export function asksBefore(topic: GateCapability, name: string): string {
  return `${topicLabel(topic, name)}: the app asks ${name} before ${requestPhrases[topic]}`;
}

/** What is open and what is closed of one topic in Secure mode. */
export function topicAgreementLine(security: SecuritySettings, topic: PermissionCategory, name: string): string {
  const label = topicLabel(topic, name);
  const asks = `the app asks ${name}`;
  if (topic === 'money') {
    return `${label}: closed – the app refuses stored card data (and any secret filed under Payment) and every button that surely pays or orders, whatever a chat says, and asks ${name} before one that may; a payment the app can't see (in another app, on a phone, behind a button it doesn't recognise) is still mine not to make.`;
  }
  if (topic === 'read' || topic === 'write') {
    if (security[topic] === 'all') return `${label}: open everywhere on this PC.`;
    const folders = security[`${topic}Folders`].join(', ');
    return `${label}: open in ${openPlaces[topic]}${folders && ` and in ${folders}`}; elsewhere ${asks} first.`;
  }
  if (topic === 'computer') {
    const apps = security.computer === 'chosen' && security.computerApps.join(', ');
    const otherwise = apps ? `${label}: open for ${apps}; for any other app ${asks} first` : asksBefore(topic, name);
    const open = security.computer === 'yes' ? `${label}: open for every app` : otherwise;
    return `${open}; Tamsel's own window is never mine to operate.`;
  }
  if (topic === 'web' && security.web === 'chosen') {
    const domains = allowedWebDomains(security).join(', ');
    return `${label}: searching is open${domains && `, and so are ${domains} with their subdomains`}; before my first visit to any other site ${asks} – once, or always for that site.`;
  }
  return security[topic] === 'yes' ? `${label}: open.` : `${asksBefore(topic, name)}.`;
}
