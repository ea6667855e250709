// What a press does, by the words and the place of what is pressed.
import { normalizeLabel, pricePattern, terms } from './label-words.ts';
import { isLeavingLabel, isPlainLabel } from './plain-labels.ts';
import { isDue, moneySigns } from './shown-payment.ts';
import { hasFiles, hasText, isSocial, none, type StepFacts, type StepVerdict, unclear } from './step-facts.ts';

export const frameRole = 'iframe';
/** What a click chooses there goes out by a button, where there is one. */
const choices = /^(?:checkbox|radio|switch|option|slider|combobox|listbox|menuitemcheckbox|menuitemradio)$/i;
/** A click only goes there. */
const places = /^(?:tab|textbox|searchbox|heading|treeitem|spinbutton|document|scrollbar)$/i;
/** Enter does the same to them as a click, and so may Space. */
const pressedRoles = /^(?:button|link|menuitem)$/;
const tickRoles = /^(?:checkbox|switch|menuitemcheckbox)$/;
const commands = [terms.pay, terms.checkout, terms.send, terms.publish];
const committing = [...commands, terms.order, terms.go, terms.comment, terms.reply];
const longestLabel = 12;

/** The first rule that applies decides. */
export function classifyPress(facts: StepFacts): StepVerdict {
  const { role = '', name = '', inputType, inForm, formHasPayment, url, careful } = facts;
  const label = isShortName(name) ? normalizeLabel(name) : '';
  const quoted = label ? `"${label}"` : 'a button without a name';
  const says = (kind: StepVerdict['kind'], reason: string) => ({ kind, reason: quoted + reason });
  const { means, amount } = moneySigns(facts);
  const writes = hasText(facts);

  if (role === frameRole) return unclear('a press in a frame whose content is not known here');
  const isLink = role === 'link' && !inputType && !inForm;
  if (isLink || (role === 'tab' && !inputType)) {
    const isPriced = formHasPayment || pricePattern.test(name) || (amount && terms.lastStep.test(label));
    if (terms.pay.test(label) && isPriced) return says('money', ' pays, with a price or card fields');
  }
  const isQuiet = (choices.test(role) || places.test(role)) && !/^(?:listbox|document)$/.test(role);
  if (isLink || (isQuiet && !inputType)) return none(`a ${role} does not submit`);

  if (terms.pay.test(label)) return says('money', ' pays or orders');
  if (terms.checkout.test(label)) return says('money', ' may complete an order (unclear, counted as money)');
  if (formHasPayment) {
    if (terms.leave.test(label)) return says('none', ' leaves the payment form');
    return says('money', ' submits a form with payment fields (unclear, counted as money)');
  }
  if ((amount || means) && terms.order.test(label)) return says('money', ' beside a price, a card or an account');
  if (amount && means && terms.go.test(label)) return says('money', ' beside an amount and a card or an account');

  if (terms.publish.test(label) || (writes && terms.comment.test(label))) return says('publish', ' publishes');
  if (!writes && [terms.comment, terms.reply].some((one) => one.test(label))) {
    return says('none', ' without text opens a field for it');
  }
  if (terms.reply.test(label)) return says(isSocial(url) ? 'publish' : 'message', ' sends a reply');
  if (terms.send.test(label)) {
    return terms.code.test(label) ? says('none', ' sends a code or link to the person') : says('message', ' sends');
  }

  // A label that clearly leaves or looks is none that nobody understands.
  const mayPay = means && amount && !facts.folds && !isPlainLabel(name);
  const goesOut =
    (writes && ' in a form with text') ||
    (hasFiles(facts) && ' in a form with a file') ||
    (mayPay && ' beside an amount and a card or an account');
  if (goesOut && careful && role !== 'link' && !terms.edit.test(label)) return says('unclear', goesOut);
  if (terms.navigate.test(label)) return says('none', ' navigates, saves or signs in');
  if (goesOut && (!label || (inputType === 'submit' && writes))) return says('unclear', goesOut);
  return says('none', ': no send, post or pay words');
}

/** Whether the press may pay where the page shows an amount: nearly anything may be the button for that. */
export function mayPayThere(facts: StepFacts): boolean {
  const { role = '', name = '', shown = '', folds, claimsRole, inputType } = facts;
  const words = [name, ...(/\p{L}{3}/u.test(shown) ? [shown] : [])];
  if (!inputType) {
    if (role === 'combobox' || (places.test(role) && (!claimsRole || role === 'scrollbar'))) return false;
    if (choices.test(role)) return !isSent(facts) || words.some((one) => isCommand(normalizeLabel(one)));
  }
  const isPaying = words.some((one) => terms.payLink.test(normalizeLabel(one)) && !isPlainLabel(one));
  const isFree = isDue(facts) ? isLeavingLabel : isPlainLabel;
  return isPaying || (!folds && !(role === 'link' && !claimsRole) && !words.every(isFree));
}

export function isChoice({ role = '' }: StepFacts): boolean {
  return choices.test(role);
}

/** Whether it puts one thing in the place of another, such as whom the money goes to. A tick only adds. */
export function replacesChoice(facts: StepFacts): boolean {
  return isChoice(facts) && !tickRoles.test(facts.role ?? '');
}

/** A plain field: what is chosen there goes out by a button. Where none is there, the choice itself may be the order. */
export function isSent({ buttons }: StepFacts): boolean {
  return buttons === undefined || buttons.some((name) => !isPlainLabel(name));
}

/** Whether keys press it. Pages make buttons of anything, and some forget to say so. */
export function isPressed({ role, name = '', inputType, claimsRole }: StepFacts): boolean {
  if (role === undefined) return false;
  if (pressedRoles.test(role) || (inputType !== undefined && inputType !== 'search')) return true;
  return role === '' ? isShortName(name) : claimsRole === true && tickRoles.test(role);
}

/** "Send" is what a button says; "Buy milk" is an entry of a list that can be ticked. */
export function isCommand(label: string): boolean {
  const rest = /^(?:now|jetzt|zahlungspflichtig|kostenpflichtig|verbindlich|\s)*$/;
  return commands.some((words) => words.test(label) && rest.test(label.replace(words, '')));
}

/** Its own words say that it pays, orders, sends or publishes; what stands around it decides. */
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

function isShortName(name: string): boolean {
  return normalizeLabel(name).split(' ').length <= longestLabel;
}
