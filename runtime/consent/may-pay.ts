// On a page that shows an amount and a means of payment, every step may pay that does not clearly leave, unfold something or
// fill in a plain field: no list knows all that such buttons are called. Beside an amount alone, handing in a form may.

import { isPressed } from './classify-keys.ts';
import { isCommand } from './committing-words.ts';
import { normalizeLabel, wholeWords } from './label-words.ts';
import { commitWords, isPlainLabel } from './plain-labels.ts';
import { paymentSight } from './shown-payment.ts';
import type { StepFacts } from './step-facts.ts';
import { clickActions, pressKind } from './step-kinds.ts';

const choices = /^(?:checkbox|radio|switch|option|slider|combobox|listbox|menuitemcheckbox|menuitemradio)$/;
/** A click only goes there. */
const places = /^(?:tab|textbox|searchbox|heading|treeitem|spinbutton|document|scrollbar)$/;
/** A link mostly leads on, but some pages pay at an address. */
const payingLink = wholeWords(
  `^(?:pay|zahlen|bezahlen|buy now|book now|jetzt (?:be)?zahlen|jetzt kaufen|jetzt buchen), confirm, complete, renew, invest, place, submit, finish, bestätigen, abschließen, freigeben, verlängern, investieren`,
);

/** `why`: the step may pay. `unread`: what has not been read of the page decides that. */
export function mayPay(facts: StepFacts): { why?: string; unread?: true } {
  const sight = paymentSight(facts);
  if (sight === 'absent' || !commits(facts)) return {};
  if (sight === 'shown') return { why: 'the page shows an amount that it may pay' };
  // Many pages wait long for an advertisement, so not every press waits with them.
  const label = normalizeLabel(facts.defaultSubmitName ?? facts.name ?? '');
  if (sight === 'unread') return commitWords.test(label) ? { unread: true } : {};
  return { why: 'a part of the page has not loaded, which may say what is to be paid', unread: true };
}

function commits(facts: StepFacts): boolean {
  const { action, role = '', key = '', code, defaultSubmitName, inForm, typedElsewhere = '' } = facts;
  if (action === 'fill') return code === 'own' || (role === 'slider' && !isSent(facts));
  if (action === 'select') return !isSent(facts);
  if (clickActions.includes(action) || action === 'drag') return presses(facts);
  if (/\s/.test(typedElsewhere) || (code && /\d/.test(typedElsewhere))) return true;
  const kind = action === 'type' && facts.singleLine ? 'letter' : action === 'type' ? 'enter' : pressKind(key);
  switch (kind) {
    case 'enter':
    case 'shift enter':
      if (isPressed(facts)) return presses(facts);
      if (role === 'searchbox' || facts.focusEditable) return false;
      return inForm && defaultSubmitName !== undefined ? !isPlainLabel(defaultSubmitName) : true;
    case 'space':
      return (isPressed(facts) || choices.test(role)) && presses(facts);
    case 'arrow':
      return /^(?:radio|slider|combobox|listbox)$/.test(role) && !isSent(facts);
    case 'shortcut':
      return true;
    case 'letter':
      // In a dialog, the underlined letter of a button presses it.
      return (
        code === 'own' || role === 'button' || (role === 'combobox' && facts.options !== undefined && !isSent(facts))
      );
    default:
      return false;
  }
}

function presses(facts: StepFacts): boolean {
  const { role = '', name = '', shown = '', folds, claimsRole, inputType } = facts;
  const words = [name, ...(/\p{L}{3}/u.test(shown) ? [shown] : [])];
  if (!inputType && places.test(role) && (!claimsRole || role === 'scrollbar')) return false;
  if (!inputType && role === 'combobox') return false;
  if (!inputType && choices.test(role)) return !isSent(facts) || words.some((one) => isCommand(normalizeLabel(one)));
  const says = words.some((one) => payingLink.test(normalizeLabel(one)) && !isPlainLabel(one));
  if (role === 'link' && !claimsRole) return says;
  if (folds && !says) return false;
  return !words.every(isPlainLabel);
}

/** A plain field: what is chosen there goes out by a button. Where none is there, the choice itself may be the order. */
function isSent({ buttons }: StepFacts): boolean {
  return buttons === undefined || buttons.some((name) => !isPlainLabel(name));
}
