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
import { hasFiles, hasText, isSocial, none, type StepFacts, type StepVerdict, unclear } from './step-facts.ts';

export const frameRole = 'iframe';
const longestLabel = 12;
/** Keys and clicks only change these, where they are what they say. */
const quietRoles = new Set([
  ...['checkbox', 'radio', 'textbox', 'searchbox', 'combobox', 'option', 'tab', 'switch', 'slider'],
  ...['menuitemcheckbox', 'menuitemradio', 'treeitem', 'heading', 'spinbutton'],
]);
const choiceRoles = new Set(['checkbox', 'switch', 'menuitemcheckbox', 'menuitemradio', 'option']);

/** The first rule that applies decides. */
export function classifyClick(facts: StepFacts): StepVerdict {
  const { role = '', name = '', inputType, inForm, formHasPayment, url, careful } = facts;
  const words = normalizeLabel(name);
  const label = words.split(' ').length > longestLabel ? '' : words;
  const quoted = label ? `"${label}"` : 'a button without a name';
  const says = (kind: StepVerdict['kind'], reason: string) => ({ kind, reason: quoted + reason });
  const { means, amount } = moneySigns(facts);
  const writes = hasText(facts);

  if (role === frameRole) return unclear('a click into a frame whose content is not known here');
  const isQuiet = quietRoles.has(role.toLowerCase()) && !inputType;
  if (isQuiet && !isCommandInDisguise(facts, label)) return none(`a ${role} does not submit`);
  if (role === 'link' && !inputType && !inForm) {
    const isPriced = formHasPayment || pricePattern.test(name) || (amount && lastStepWords.test(label));
    if (payWords.test(label) && isPriced) {
      return { kind: 'money', reason: `pay link ${quoted} with a price or card fields` };
    }
    return none('a link outside a form navigates');
  }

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

  const goesOut = outgoing(writes, hasFiles(facts), means && amount);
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

export function isShortName(name: string): boolean {
  return normalizeLabel(name).split(' ').length <= longestLabel;
}

/** "Send" is what a button says; "Buy milk" is an entry of a list that can be ticked. */
export function isCommand(label: string): boolean {
  const commands = [payWords, checkoutWords, sendLabels, publishLabels];
  return commands.some((words) => words.test(label) && /^(now|jetzt)?$/.test(label.replace(words, '').trim()));
}

function isCommandInDisguise({ role = '', claimsRole }: StepFacts, label: string): boolean {
  return claimsRole === true && choiceRoles.has(role.toLowerCase()) && isCommand(label);
}
