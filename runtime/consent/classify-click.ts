import { isShortName } from './committing-words.ts';
import {
  checkoutWords,
  codeWords,
  commentLabels,
  editingWords,
  goLabels,
  lastStepWords,
  leaveWords,
  navigationWords,
  normalizeLabel,
  orderLabels,
  payWords,
  pricePattern,
  publishLabels,
  replyLabels,
  sendLabels,
  shareLabels,
  subscribeWords,
} from './label-words.ts';
import { moneySigns } from './money-signs.ts';
import { isPlainLabel } from './plain-labels.ts';
import { hasFiles, hasText, isSocial, none, type StepFacts, type StepVerdict, unclear } from './step-facts.ts';

export const frameRole = 'iframe';
/** Keys and clicks only change these. */
const quietRoles = new Set([
  ...['checkbox', 'radio', 'textbox', 'searchbox', 'combobox', 'option', 'tab', 'switch', 'slider'],
  ...['menuitemcheckbox', 'menuitemradio', 'treeitem', 'heading', 'spinbutton', 'scrollbar'],
]);

/** The first rule that applies decides. */
export function classifyClick(facts: StepFacts): StepVerdict {
  const { role = '', name = '', inputType, inForm, formHasPayment, url, careful } = facts;
  const label = isShortName(name) ? normalizeLabel(name) : '';
  const quoted = label ? `"${label}"` : 'a button without a name';
  const says = (kind: StepVerdict['kind'], reason: string) => ({ kind, reason: quoted + reason });
  const { means, amount } = moneySigns(facts);
  const writes = hasText(facts);

  if (role === frameRole) return unclear('a click into a frame whose content is not known here');
  const isQuiet = quietRoles.has(role.toLowerCase()) && !inputType;
  const isLink = role === 'link' && !inputType && !inForm;
  if (isLink || (isQuiet && role === 'tab')) {
    const isPriced = formHasPayment || pricePattern.test(name) || (amount && lastStepWords.test(label));
    if (payWords.test(label) && isPriced) {
      return { kind: 'money', reason: `pay link ${quoted} with a price or card fields` };
    }
  }
  if (isQuiet) return none(`a ${role} does not submit`);
  if (isLink) return none('a link outside a form navigates');

  if (payWords.test(label)) return says('money', ' pays or orders');
  if (checkoutWords.test(label)) return says('money', ' may complete an order (unclear, counted as money)');
  if (subscribeWords.test(label) && (amount || means)) return says('money', ' with a price or card fields');
  if (formHasPayment) {
    if (leaveWords.test(label)) return says('none', ' leaves the payment form');
    return says('money', ' submits a form with payment fields (unclear, counted as money)');
  }
  if (orderLabels.test(label) && (amount || means)) return says('money', ' beside a price, a card or an account');
  if (goLabels.test(label) && amount && means) return says('money', ' beside an amount and a card or an account');

  if (publishLabels.test(label)) return says('publish', ' publishes');
  if (shareLabels.test(label)) {
    return writes
      ? says('publish', ' in a form with text posts it')
      : says('none', ' without text opens a share dialog');
  }
  if (commentLabels.test(label)) {
    return writes ? says('publish', ' posts a comment') : says('none', ' without text opens a comment field');
  }
  if (replyLabels.test(label)) {
    if (!writes) return says('none', ' without text opens a reply');
    return isSocial(url) ? says('publish', ' posts a public reply') : says('message', ' sends a reply');
  }
  if (sendLabels.test(label)) {
    return codeWords.test(label) ? says('none', ' sends a code or link to the person') : says('message', ' sends');
  }

  // A label that clearly leaves or looks is none that nobody understands.
  const mayPay = means && amount && !facts.folds && !isPlainLabel(name);
  const goesOut = outgoing(writes, hasFiles(facts), mayPay);
  if (careful && goesOut && role !== 'link' && !editingWords.test(label)) return says('unclear', goesOut);
  if (navigationWords.test(label)) return says('none', ' navigates, saves or signs in');
  if (!label && goesOut) return says('unclear', goesOut);
  if (inputType === 'submit' && writes) return unclear(`submit button ${quoted} in a form with text`);
  return says('none', ': no send, post or pay words');
}

/** What a press that nobody understands could send from there. */
function outgoing(text: boolean, file: boolean, money: boolean): string {
  if (text) return ' in a form with text';
  if (file) return ' in a form with a file';
  return money ? ' beside an amount and a card or an account' : '';
}
