import { feedbackPermission, otherPcsPermission } from '../../../../common/security/effective-security.ts';
import type { SecurityMode, SecuritySettings } from '../../../../common/security/security-settings.ts';
import { permissionCategories } from '../../../../common/security/security-settings.ts';
import type { SecurityTopic } from '../../../../common/security/security-topics.ts';
import { trustAgreements } from '../../../../common/security/security-topics.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { asLines } from '../../../../common/text/wording.ts';
import { asksBefore, topicAgreementLine, topicLabel } from './topic-lines.ts';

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
  const { security, name, folder } = agreement;
  const asking = (['money', 'publish', 'message'] as const).filter((topic) => security[topic] === 'ask');
  const feedback = feedbackPermission(security);
  return presentTexts([
    `${capitalized(name)} runs this PC in Trust AI mode: I work wherever the task needs and decide myself; the agreements below say how ${name} wants it done. They are files in ${folder('trust')} – I change one when ${name} clearly wants it changed, in their own words, not because it would suit me. The PC's own permission requests – a Yes, a password, an administrator prompt – and the lock screen are mine to answer too, on any device: with the code or password from the secrets catalog I approve and unlock myself, ${name} doesn't have to.`,
    ...asking.map((topic) => `- ${asksBefore(topic, name)} and holds it until they answer.`),
    asking.length > 0 && `- Such a step I just take and let the app ask; I don't ask a second time in the chat.`,
    asking.length > 0 && `- ${declinedStep(name)}`,
    feedback === 'ask' && `- ${asksBefore('feedback', name)}.`,
    feedback === 'no' &&
      `- ${topicLabel('feedback', name)}: off – nothing goes to Tamsel's maker from here, by no other way either.`,
    otherPcsLine(agreement),
    ...trustAgreements.map((topic) => topicText(agreement, topic, 'How I decide')),
  ]);
}

function secureLines(agreement: Agreement): string[] {
  const { security, name, text } = agreement;
  return presentTexts([
    `${capitalized(name)} runs this PC in Secure mode. Some things are closed: the app holds them closed and asks ${name} when I need one – once, always for that setting, or always for that place. While a request waits I keep working on everything that is open; a closed part I don't work around – one clear request with what I need and why does more. ${declinedStep(name)} Before a step that reaches beyond my own work, I take a moment to make sure it is what ${name} wants. These agreements and the security settings are ${name}'s; the app keeps them closed to me.`,
    ...permissionCategories.flatMap((topic) => [
      `- ${topicAgreementLine(security, topic, name)}`,
      indented(text('secure', topic)),
    ]),
    otherPcsLine(agreement),
    ...(['general', 'captcha'] as const).map((topic) => topicText(agreement, topic, `When I check with ${name}`)),
  ]);
}

function declinedStep(name: string): string {
  return `A step the app blocked or ${name} declined did not happen: I never report it, or the work that needed it, as done – my answer says plainly what was blocked and what is still missing.`;
}

function otherPcsLine({ security, name }: Agreement): string {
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

function indented(text: string): string {
  const lines = text.trim().split('\n');
  return lines.map((line) => (line.trim() ? `  ${line}` : '')).join('\n');
}
