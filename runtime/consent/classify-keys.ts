// What keys set off where they go, and what a drop-down does once something is chosen.

import { messageFieldWords } from '../../common/browser/message-field-words.ts';
import { classifyClick, frameRole } from './classify-click.ts';
import { isCommand, isShortName } from './committing-words.ts';
import { normalizeLabel, postFieldWords, searchWords, sendLabels } from './label-words.ts';
import { moneySigns } from './money-signs.ts';
import { hasFiles, hasText, none, type StepFacts, type StepVerdict, shownFields, unclear } from './step-facts.ts';

/** Enter does the same to them as a click, and so may Space. */
const pressedRoles = new Set(['button', 'link', 'menuitem']);
const tickRoles = new Set(['checkbox', 'switch', 'menuitemcheckbox']);

export function classifyEnter(facts: StepFacts): StepVerdict {
  const { role, name = '', nearbyText = '', inputType, inForm, formHasPayment, focusEditable } = facts;
  if (role === frameRole) return unclear('Enter in a frame whose content is not known here');
  if (isPressed(facts)) return pressedBy('Enter', facts);
  const words = normalizeLabel(`${name} ${nearbyText}`);
  if (role === 'searchbox' || inputType === 'search' || searchWords.test(words)) return none('Enter in a search field');
  if (formHasPayment) {
    return { kind: 'money', reason: 'Enter in a form with payment fields (unclear, counted as money)' };
  }
  const byField = fieldVerdict(words);
  if (focusEditable) return byField ?? unclear('Enter in a multi-line field of unknown purpose');
  if (inForm && (facts.defaultSubmitName !== undefined || !byField)) {
    const button = { role: 'button', inputType: 'submit', name: facts.defaultSubmitName ?? '' };
    const pressed = classifyClick({ ...facts, ...button });
    return { kind: pressed.kind, reason: `Enter submits the form: ${pressed.reason}` };
  }
  return byField ?? none('Enter in a single-line field outside a form');
}

/** Most drop-downs are fields of a form that a button sends; some do at once what they say. Keys choose any of it. */
export function classifyChoice(facts: StepFacts): StepVerdict {
  const { action, options = [], careful, defaultSubmitName } = facts;
  if (action !== 'select' && options.length === 0) return none('a key moves there');
  const chosen = action === 'select' ? (facts.chosen ?? []) : options.map(({ label }) => label);
  const labels = chosen.map((one) => options.find(({ value, label }) => value === one || label === one)?.label ?? one);
  for (const name of labels) {
    const label = normalizeLabel(name);
    const commands = isCommand(label) || (hasText(facts) && sendLabels.test(label));
    const pressed = commands ? classifyClick({ ...facts, role: 'button', name }) : none('');
    if (pressed.kind !== 'none') return { kind: pressed.kind, reason: `choosing ${pressed.reason}` };
  }
  const actsAtOnce = careful && hasText(facts) && defaultSubmitName === undefined;
  return actsAtOnce ? unclear('a choice that no button sends, beside a text') : none('a choice does not submit');
}

/** In a text it is a letter, and elsewhere it scrolls. */
export function classifySpace(facts: StepFacts): StepVerdict {
  if (facts.role === frameRole) return unclear('Space in a frame whose content is not known here');
  if (isPressed(facts)) return pressedBy('Space', facts);
  return facts.action === 'type' ? classifyLetter(facts) : none('Space presses nothing there');
}

/** Outside of a text, pages take letters for commands. */
export function classifyLetter(facts: StepFacts): StepVerdict {
  const { role = '', focusEditable, careful, options } = facts;
  if (options) return classifyChoice(facts);
  const isWritten = focusEditable || /^(textbox|searchbox|combobox|spinbutton)$/.test(role);
  if (isWritten || !careful || !holdsSomething(facts)) return none('a letter sends nothing there');
  return unclear('the page may take a letter for a command, and send what is written');
}

function pressedBy(key: string, facts: StepFacts): StepVerdict {
  const { kind, reason } = classifyClick(facts);
  return { kind, reason: `${key} presses it: ${reason}` };
}

/** Pages make buttons of anything, and some forget to say so. */
export function isPressed({ role, name = '', inputType, claimsRole }: StepFacts): boolean {
  if (role === undefined) return false;
  if (pressedRoles.has(role) || (inputType !== undefined && inputType !== 'search')) return true;
  return role === '' ? isShortName(name) : claimsRole === true && tickRoles.has(role);
}

/** Whether a key that nobody understands could send anything. */
export function holdsSomething(facts: StepFacts): boolean {
  const { means, amount } = moneySigns(facts);
  return hasText(facts) || hasText({ fields: shownFields(facts) }) || hasFiles(facts) || (means && amount);
}

function fieldVerdict(words: string): StepVerdict | undefined {
  if (postFieldWords.test(words)) return { kind: 'publish', reason: 'Enter in a comment or post field' };
  if (messageFieldWords.test(words)) return { kind: 'message', reason: 'Enter in a message field' };
  return undefined;
}
