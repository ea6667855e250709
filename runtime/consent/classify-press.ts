// What a press does, by the words and the place of what is pressed.
import { isLeavingLabel, isPlainLabel, money, normalizeLabel, pricePattern, terms } from './label-words.ts';
import { hasFiles, hasText, isSocial, mayCost, none, type StepFacts, type StepVerdict, unclear } from './step-facts.ts';
import { isDue, isPaidByLink, paymentSight } from './way-to-pay.ts';

export const frameRole = 'iframe';
/** What a click chooses there goes out by a button, where there is one. */
const choices = /^(?:checkbox|radio|switch|option|slider|combobox|listbox|menuitemcheckbox|menuitemradio)$/i;
/** A click only goes there. */
const places = /^(?:tab|textbox|searchbox|heading|treeitem|spinbutton|document|scrollbar)$/i;
/** Enter does the same to them as a click, and so may Space. */
const pressedRoles = /^(?:button|link|menuitem)$/;
const tickRoles = /^(?:checkbox|switch|menuitemcheckbox)$/;
const commands = [money.pays, money.checkout, terms.send, terms.publish];
const committing = [...commands, money.orders, terms.comment, terms.reply];
const longestLabel = 12;

/** By its own words. The first rule that applies decides. */
export function classifyPress(facts: StepFacts): StepVerdict {
  const { role = '', name = '', inputType, inForm, url, where, careful, paysFreely, folds } = facts;
  const { nearbyText = '', around = '' } = facts;
  const label = isShortName(name) ? normalizeLabel(name) : '';
  const quoted = label ? `"${label}"` : 'a button without a name';
  const says = (kind: StepVerdict['kind'], reason: string) => ({ kind, reason: quoted + reason });
  const writes = hasText(facts);
  // Around a text that somebody writes there may be a mail with an invoice in it.
  const isPriced = [name, nearbyText, writes ? '' : around].some((text) => pricePattern.test(text));

  if (role === frameRole) return unclear('a press in a frame whose content is not known here');
  const isLink = role === 'link' && !inputType && !inForm;
  if ((isLink || (role === 'tab' && !inputType)) && money.pays.test(label)) {
    const leadsToPay = pricePattern.test(name) || (isPriced && money.lastStep.test(label));
    if (leadsToPay || paymentSight(facts) === 'shown') return mayCost(`${quoted} pays, with a price or a way to pay`);
  }
  const isQuiet = (choices.test(role) || places.test(role)) && !/^(?:listbox|document)$/.test(role);
  if (isLink || (isQuiet && !inputType)) return none(`a ${role} does not submit`);

  if (money.pays.test(label) || (isPriced && money.order.test(label))) return says('money', ' pays or orders');
  if (!paysFreely && money.checkout.test(label)) return mayCost(`${quoted} may complete an order`);
  if (!paysFreely && isPriced && money.orders.test(label)) return mayCost(`${quoted} beside a price`);

  if (terms.publish.test(label) || (writes && terms.comment.test(label))) return says('publish', ' publishes');
  if (!writes && [terms.comment, terms.reply].some((one) => one.test(label))) {
    return says('none', ' without text opens a field for it');
  }
  if (terms.reply.test(label)) return says(isSocial(url) ? 'publish' : 'message', ' sends a reply');
  if (terms.send.test(label)) {
    return terms.code.test(label) ? says('none', ' sends a code or link to the person') : says('message', ' sends');
  }

  const goesOut = (writes && ' in a form with text') || (careful && hasFiles(facts) && ' in a form with a file');
  const leadsOn = terms.navigate.test(label);
  const edits = terms.edit.test(label) || (terms.editOrHandIn.test(label) && !isFormsButton(facts));
  const isHarmless = role === 'link' || edits || (label && isLeavingLabel(name));
  // Windows and phones say what can be pressed; any part of a page may be a button.
  const isPlain =
    leadsOn || folds || (role === '' && where !== undefined) || (isUnderstood(facts) && !isHandedIn(facts));
  // In whatever other language it sends: no list has all the words for that.
  if (goesOut && !isHarmless && (careful || !isPlain)) return says('unclear', goesOut);
  return says('none', leadsOn ? ' navigates, saves or signs in' : ': no send, post or pay words');
}

/** The lists hold the words of this language: what sends there would be among them, as against "Translate" or "Run". */
function isUnderstood({ name = '', language = '' }: StepFacts): boolean {
  return /^(?:en|de)(?![a-z])/i.test(language) && /\p{sc=Latin}/u.test(name);
}

function isFormsButton({ inputType, name = '', defaultSubmitName }: StepFacts): boolean {
  return inputType === 'submit' && defaultSubmitName === name;
}

/** The text goes out with a form, or to an address. */
function isHandedIn({ inputType, defaultSubmitName, fields = [] }: StepFacts): boolean {
  const isSubmit = inputType === 'submit' && defaultSubmitName !== undefined;
  return isSubmit || fields.some(({ value, long }) => !long && value.includes('@'));
}

/** Whether the press may pay where there is a way to: nearly anything may be the button for that. */
export function mayPayThere(facts: StepFacts): boolean {
  const { role = '', name = '', shown = '', folds, claimsRole, inputType, isPaidThere } = facts;
  const words = [name, ...(/\p{L}{3}/u.test(shown) ? [shown] : [])];
  if (!inputType) {
    if (role === 'combobox' || (places.test(role) && (!claimsRole || role === 'scrollbar'))) return false;
    if (choices.test(role)) return !isSent(facts) || words.some((one) => isCommand(normalizeLabel(one)));
  }
  const isShown = paymentSight(facts) === 'shown';
  // A link mostly leads on, but some pages pay at an address, above all once they were paid.
  const isLink = role === 'link' && !claimsRole;
  const leadsOn = isLink && !isPaidThere && !(isShown && isPaidByLink(facts));
  const isPaying = words.some((one) => money.ends.test(normalizeLabel(one)));
  const isFree = isShown && isDue(facts) && !isLink ? isLeavingLabel : isPlainLabel;
  return !words.every(isFree) && (isPaying || !(folds || leadsOn));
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
