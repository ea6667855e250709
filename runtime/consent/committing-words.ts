// Elements whose own words say that they pay, order, send or publish, whatever their page calls them.
import {
  checkoutWords,
  commentLabels,
  goLabels,
  normalizeLabel,
  orderLabels,
  payWords,
  publishLabels,
  replyLabels,
  sendLabels,
  shareLabels,
  subscribeWords,
} from './label-words.ts';
import type { StepFacts } from './step-facts.ts';

const longestLabel = 12;
const commands = [payWords, checkoutWords, sendLabels, publishLabels];
const committing = [...commands, subscribeWords, orderLabels, goLabels, shareLabels, commentLabels, replyLabels];

export function isShortName(name: string): boolean {
  return normalizeLabel(name).split(' ').length <= longestLabel;
}

/** "Send" is what a button says; "Buy milk" is an entry of a list that can be ticked. */
export function isCommand(label: string): boolean {
  const rest = /^(?:now|jetzt|zahlungspflichtig|kostenpflichtig|verbindlich|\s)*$/;
  return commands.some((words) => words.test(label) && rest.test(label.replace(words, '')));
}

/** It may do so; what stands around it decides. */
export function mayCommitBy(name: string): boolean {
  const label = normalizeLabel(name);
  return isShortName(name) && committing.some((words) => words.test(label));
}

/** What only calls itself a tab, a link or a tick is the button that its words make of it. */
export function unmasked(facts: StepFacts): StepFacts {
  const { role = '', name = '', claimsRole, focusEditable } = facts;
  if (!claimsRole || focusEditable) return facts;
  const isButton = /^(tab|link)$/i.test(role) ? mayCommitBy(name) : isCommand(normalizeLabel(name));
  return isButton ? { ...facts, role: 'button' } : facts;
}
