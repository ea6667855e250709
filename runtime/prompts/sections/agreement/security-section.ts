import { join } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import {
  allowedWebDomains,
  effectiveSecurity,
  feedbackPermission,
  otherPcsPermission,
} from '../../../../common/security/effective-security.ts';
import {
  askedBefore,
  type GateCapability,
  type PermissionCategory,
  permissionCategories,
  permissionLabels,
  type SecurityMode,
  type SecuritySettings,
} from '../../../../common/security/security-settings.ts';
import { type SecurityTopic, trustAgreements, trustSwitches } from '../../../../common/security/security-topics.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { asLines } from '../../../../common/text/wording.ts';
import type { Services } from '../../../services.ts';
import { dataEntries } from '../../../storage/data-entries.ts';

/** What agents are told of those that have no text of their own. "unsaid" is said aloud, too. */
const besideTopics: Record<
  Exclude<GateCapability, PermissionCategory>,
  Record<SecurityMode, 'unsaid' | ((security: SecuritySettings, name: string) => string)>
> = {
  // In Secure mode there is none.
  feedback: { trust: feedbackLine, secure: 'unsaid' },
  otherPcs: { trust: otherPcsLine, secure: otherPcsLine },
};

const openPlaces = {
  read: "the team's own folders: the workspace and its projects, the company's data folder (not its keys, secrets, sign-ins or database), the app's resources and the company's own temp folder (my shells' TEMP; not the PC's shared temp)",
  write:
    "the team's own folders: the workspace and its projects (not its shared skills), my home and the memory in the company's data folder, and the company's own temp folder (my shells' TEMP; not the PC's shared temp)",
};

export function securitySection(services: Services, userName: string, agentId: string): string {
  const { settings, paths, securityTexts } = services;
  const write = () =>
    agreementText({
      security: effectiveSecurity(settings.get()),
      name: userName,
      folder: (mode) => join(paths.data, dataEntries.security, mode),
      text: (mode, topic) => securityTexts.text(mode, topic, agentId),
    });
  return attempt(write) ?? '';
}

interface Agreement {
  security: SecuritySettings;
  /** The person's. */
  name: string;
  folder(mode: SecurityMode): string;
  text(mode: SecurityMode, topic: SecurityTopic): string;
}

/** The security settings and texts, in the agent's own first person. */
export function agreementText(agreement: Agreement): string {
  const lines = agreement.security.mode === 'trust' ? trustLines(agreement) : secureLines(agreement);
  return asLines([`## What ${agreement.name} and I agreed`, ...lines]);
}

function trustLines(agreement: Agreement): string[] {
  const { security, name, folder, text } = agreement;
  const files = trustAgreements.filter((topic) => text('trust', topic).trim()).map((topic) => `${topic}.md`);
  const asking = trustSwitches.filter((topic) => security[topic] === 'ask');
  return presentTexts([
    `${capitalized(name)} runs this PC in Trust AI mode: I work wherever the task needs and decide myself; the agreements below say how ${name} wants it done. They are files in ${folder('trust')}, in this order: ${files.join(', ')}. One that is not there yet has the words below, and I write it whole. I change one when ${name} clearly wants it changed, in their own words, not because it would suit me. The PC's own permission requests – a Yes, a password, an administrator prompt – and the lock screen are mine to answer too, on any device: with the code or password from the secrets catalog I approve and unlock myself, ${name} doesn't have to.`,
    ...asking.map((topic) => `- ${asksBefore(topic, name)} and holds it until they answer.`),
    asking.length > 0 && `- Such a step I just take and let the app ask; I don't ask a second time in the chat.`,
    asking.length > 0 && `- ${declinedStep(name)}`,
    ...linesBesideTopics(agreement),
    ...trustAgreements.map((topic) => topicText(agreement, topic, 'How I decide')),
  ]);
}

function asksBefore(topic: GateCapability, name: string): string {
  return `${topicLabel(topic, name)}: the app asks ${name} before ${askedBefore[topic]}`;
}

/** The labels of the settings page speak to the person; a few read differently for an agent. */
function topicLabel(topic: SecurityTopic | GateCapability, name: string): string {
  if (topic === 'phone') return `Operating ${name}'s phone`;
  if (topic === 'message') return 'Messages to people outside the company';
  return topic === 'web' ? 'The web' : permissionLabels[topic];
}

function declinedStep(name: string): string {
  return `A step the app blocked or ${name} declined did not happen: I never report it, or the work that needed it, as done – my answer says plainly what was blocked and what is still missing.`;
}

function linesBesideTopics({ security, name }: Agreement): string[] {
  return Object.values(besideTopics).flatMap(({ [security.mode]: say }) =>
    say === 'unsaid' ? [] : say(security, name),
  );
}

function feedbackLine(security: SecuritySettings, name: string): string {
  const lines = {
    yes: '',
    ask: `- ${asksBefore('feedback', name)}.`,
    no: `- ${topicLabel('feedback', name)}: off – nothing goes to Tamsel's maker from here, by no other way either.`,
  };
  return lines[feedbackPermission(security)];
}

function otherPcsLine(security: SecuritySettings, name: string): string {
  const lines = {
    yes: '',
    ask: `- ${asksBefore('otherPcs', name)}.`,
    no: `- ${topicLabel('otherPcs', name)}: this PC refuses them.`,
  };
  return lines[otherPcsPermission(security)];
}

function topicText({ security, name, text }: Agreement, topic: SecurityTopic, generalHeading: string): string {
  const body = text(security.mode, topic).trim();
  return body && `\n### ${topic === 'general' ? generalHeading : topicLabel(topic, name)}\n${body}`;
}

function secureLines(agreement: Agreement): string[] {
  const { security, name, text } = agreement;
  return presentTexts([
    `${capitalized(name)} runs this PC in Secure mode. Some things are closed: the app holds them closed and asks ${name} when I need one – once, always for that setting, or always for that place. While a request waits I keep working on everything that is open; a closed part I don't work around – one clear request with what I need and why does more. ${declinedStep(name)} Before a step that reaches beyond my own work, I take a moment to make sure it is what ${name} wants. These agreements and the security settings are ${name}'s; the app keeps them closed to me.`,
    ...permissionCategories.flatMap((topic) => [
      `- ${topicAgreementLine(security, topic, name)}`,
      indented(text('secure', topic)),
    ]),
    ...linesBesideTopics(agreement),
    ...(['general', 'captcha'] as const).map((topic) => topicText(agreement, topic, `When I check with ${name}`)),
  ]);
}

function indented(text: string): string {
  const lines = text.trim().split('\n');
  return lines.map((line) => (line.trim() ? `  ${line}` : '')).join('\n');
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
