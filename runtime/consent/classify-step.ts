import { classifyClick } from './classify-click.ts';
import { classifyChoice, classifyEnter, classifyLetter, classifySpace, holdsSomething } from './classify-keys.ts';
import { mayCommitBy, unmasked } from './committing-words.ts';
import {
  checkoutWords,
  normalizeLabel,
  payWords,
  postFieldWords,
  pricePattern,
  publishWords,
  sendWords,
  signInWords,
} from './label-words.ts';
import { mayPay } from './may-pay.ts';
import { moneySigns } from './money-signs.ts';
import {
  type CommitCapability,
  hasText,
  isSocial,
  none,
  type StepFacts,
  type StepVerdict,
  unclear,
} from './step-facts.ts';
import { clickActions, pressKind } from './step-kinds.ts';

const fromMildToGrave = ['none', 'unclear', 'message', 'publish', 'money'];

/**
 * What a step may cause, whichever way it is pressed and whatever the page calls what is pressed. `submit`: the agent
 * itself says that it sends, pays, books or signs in.
 */
export function classifyStep(facts: StepFacts, submit = false): StepVerdict {
  const { shown = '' } = facts;
  const byName = classifyNamed(unmasked(facts), submit);
  if (!mayCommitBy(shown)) return byName;
  const byShown = classifyNamed(unmasked({ ...facts, name: shown }), submit);
  const grave = ({ kind }: StepVerdict) => fromMildToGrave.indexOf(kind);
  return grave(byShown) > grave(byName) ? byShown : byName;
}

function classifyNamed(facts: StepFacts, submit: boolean): StepVerdict {
  const byAction = classifyByAction(facts);
  const known = byAction.kind === 'none' ? (questionVerdict(facts.asks) ?? byAction) : byAction;
  const { kind, reason } = known.kind === 'none' ? (filesVerdict(facts) ?? known) : known;
  const { why, ...rest } = kind === 'money' ? {} : mayPay(facts);
  if (why) return { kind: 'money', reason: `${reason}; ${why}`, ...rest };
  const { means, amount } = moneySigns(facts);
  const paysNearby = facts.formHasPayment || pricePattern.test(facts.nearbyText ?? '') || (means && amount);
  if (kind === 'unclear' && paysNearby) return { kind: 'money', reason: `${reason}; payment nearby` };
  if (kind === 'none' && submit && !isSignIn(facts)) {
    return { ...unclear(`the agent marks it as submit; ${reason}`), ...rest };
  }
  return { kind, reason, ...rest };
}

export function commitCapability({ kind }: StepVerdict, url = ''): CommitCapability | undefined {
  if (kind === 'none') return undefined;
  if (kind !== 'unclear') return kind;
  return isSocial(url) ? 'publish' : 'message';
}

/** Agents mark these too, and they send nothing to anybody. */
function isSignIn(facts: StepFacts): boolean {
  const { action, name, defaultSubmitName } = facts;
  const button = action.endsWith('click') ? name : defaultSubmitName;
  return !hasText(facts) && signInWords.test(normalizeLabel(button ?? ''));
}

function classifyByAction(facts: StepFacts): StepVerdict {
  const { action, key = '', unread, careful } = facts;
  if (unread) return careful ? unclear('what is there cannot be read') : none('nothing is known of what is there');
  // What is dragged goes to where it is dropped.
  if (clickActions.includes(action) || action === 'drag') return classifyClick(facts);
  if (action === 'select') return classifyChoice(facts);
  const isLine = facts.breaksLines && !facts.typedElsewhere;
  if (action === 'type') return facts.singleLine || isLine ? classifySpace(facts) : classifyEnter(facts);
  switch (action === 'press' && pressKind(key)) {
    case 'enter':
      // With Control, it sends a letter.
      return facts.breaksLines && !key.includes('+') ? none('Enter begins a new line') : classifyEnter(facts);
    case 'shift enter':
      return facts.focusEditable ? none('Shift+Enter makes a new line') : classifyEnter(facts);
    case 'space':
      return classifySpace(facts);
    case 'elsewhere':
      return unclear('it may press something that gets the keyboard only then');
    case 'shortcut':
      return holdsSomething(facts) ? unclear('the page may send what is written at these keys') : none('a shortcut');
    case 'letter':
      return classifyLetter(facts);
    case 'arrow':
      return classifyChoice(facts);
    default:
      return none(`${action.replaceAll('_', ' ')}${key && ` ${key}`} does not submit`);
  }
}

/** Whatever the button is called, the yes to "Pay 20 € now?" pays. */
function questionVerdict(asks = ''): StepVerdict | undefined {
  const words = normalizeLabel(asks);
  const says = (kind: StepVerdict['kind']) => ({ kind, reason: `says yes to "${words}"` });
  if (payWords.test(words) || checkoutWords.test(words) || pricePattern.test(asks)) return says('money');
  if (postFieldWords.test(words) || publishWords.test(words)) return says('publish');
  return sendWords.test(words) ? says('message') : undefined;
}

/** Many sites take a file as soon as it is chosen. */
function filesVerdict({ careful, files = [] }: StepFacts): StepVerdict | undefined {
  return careful && files.length > 0 ? unclear('the site gets the file') : undefined;
}
