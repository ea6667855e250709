// What a step may cause, whichever way it is taken and whatever the page calls what is pressed.

import { messageFieldWords } from '../../common/browser/message-field-words.ts';
import { webSteps } from '../../common/browser/web-steps.ts';
import {
  classifyPress,
  frameRole,
  isChoice,
  isCommand,
  isPressed,
  isSent,
  mayCommitBy,
  mayPayThere,
  unmasked,
} from './classify-press.ts';
import { isPlainLabel, money, normalizeLabel, pricePattern, terms } from './label-words.ts';
import {
  type CommitCapability,
  hasFiles,
  hasText,
  isSocial,
  mayCost,
  none,
  type StepFacts,
  type StepVerdict,
  shownFields,
  unclear,
} from './step-facts.ts';
import { pressKind } from './step-kinds.ts';
import { paymentSight, showsAmount } from './way-to-pay.ts';

/** `pays`: beside a payment, the step may be what pays. */
interface Act extends StepVerdict {
  pays?: boolean;
}

const gravity: Record<StepVerdict['kind'], number> = { none: 0, unclear: 1, message: 2, publish: 3, money: 4 };

/** `submit`: the agent itself says that it sends, pays, books or signs in. */
export function classifyStep(facts: StepFacts, submit = false): StepVerdict {
  const { shown = '' } = facts;
  const byName = classifyNamed(unmasked(facts), submit);
  if (!mayCommitBy(shown)) return byName;
  const byShown = classifyNamed(unmasked({ ...facts, name: shown }), submit);
  const grave = ({ kind, unsure }: StepVerdict) => gravity[kind] - (unsure ? 0.5 : 0);
  return grave(byShown) > grave(byName) ? byShown : byName;
}

export function commitCapability({ kind }: StepVerdict, url = ''): CommitCapability | undefined {
  if (kind === 'none') return undefined;
  if (kind !== 'unclear') return kind;
  return isSocial(url) ? 'publish' : 'message';
}

function classifyNamed(facts: StepFacts, submit: boolean): StepVerdict {
  const { pays, ...known } = actOf(facts);
  const unknown = facts.careful ? unclear('what is there cannot be read') : none('nothing is known of what is there');
  const act = facts.unread ? unknown : known;
  const verdict = act.kind === 'none' ? (questionVerdict(facts.asks) ?? filesVerdict(facts) ?? act) : act;
  const { kind, reason, unsure } = verdict;
  if (kind === 'money' && !unsure) return { kind, reason };
  const { why, isShown, ...rest } = pays && !facts.paysFreely ? seenPayment(facts) : {};
  if (why) {
    const isSure = isShown && money.ends.test(normalizeLabel(nameOf(facts))) && showsAmount(facts);
    return { ...(isSure ? { kind: 'money' as const, reason } : mayCost(`${reason}; ${why}`)), ...rest };
  }
  if (kind === 'money') return verdict;
  if (kind === 'unclear' && !facts.paysFreely && pricePattern.test(facts.nearbyText ?? ''))
    return mayCost(`${reason}; payment nearby`);
  if (kind === 'none' && submit && !isSignIn(facts)) {
    return { ...unclear(`the agent marks it as submit; ${reason}`), ...rest };
  }
  return { kind, reason, ...rest };
}

/**
 * Where there is a way to pay, every press may that does not clearly leave, unfold something or fill in a plain field: no list
 * knows all that such buttons are called. `unread`: what has not been read of the page decides that.
 */
function seenPayment(facts: StepFacts): { why?: string; isShown?: true; unread?: true } {
  switch (paymentSight(facts)) {
    case 'shown':
      return { why: 'the page shows a way to pay', isShown: true };
    case 'hidden':
      return { why: 'the site may know a way to pay that it does not show' };
    case 'loading':
      return { why: 'a part of the page has not loaded, which may say how it is paid', unread: true };
    case 'unread':
      // Many pages wait long for an advertisement, so not every press waits with them.
      return money.commits.test(normalizeLabel(nameOf(facts))) ? { unread: true } : {};
    case 'absent':
      return {};
  }
}

/** What is pressed in the end. */
function nameOf({ action, name = '', defaultSubmitName }: StepFacts): string {
  return action.endsWith('click') ? name : (defaultSubmitName ?? name);
}

/** Agents mark these too, and they send nothing to anybody. */
function isSignIn(facts: StepFacts): boolean {
  return !hasText(facts) && terms.signIn.test(normalizeLabel(nameOf(facts)));
}

/** What the pointer or the keys do there. */
function actOf(facts: StepFacts): Act {
  const { action, key = '', role = '', code, focusEditable, breaksLines, singleLine, typedElsewhere = '' } = facts;
  // What is dragged goes to where it is dropped.
  const { by } = webSteps[action];
  if (by === 'click' || by === 'drag') return pressed(facts);
  if (action === 'select') return withPay(classifyChoice(facts), !isSent(facts));
  if (action === 'fill')
    return withPay(none('it fills a field'), code === 'own' || (role === 'slider' && !isSent(facts)));
  if (action === 'type') {
    const act = singleLine || (breaksLines && !typedElsewhere) ? classifyLetter(facts) : classifyEnter(facts);
    // By then, something else has the keyboard.
    return withPay(act, act.pays || /\s/.test(typedElsewhere) || (code !== undefined && /\d/.test(typedElsewhere)));
  }
  switch (action === 'press' && pressKind(key)) {
    case 'enter': {
      // With Control, it sends a letter.
      const isNewLine = key.includes('+') ? focusEditable && /shift/i.test(key) : breaksLines;
      return isNewLine ? none('it begins a new line') : classifyEnter(facts);
    }
    case 'space':
      return (
        pressedBy('Space', facts) ?? withPay(none('Space presses nothing there'), isChoice(facts) && mayPayThere(facts))
      );
    case 'elsewhere':
      return unclear('it may press something that gets the keyboard only then');
    case 'shortcut':
      return withPay(classifyCommand(facts), true);
    case 'letter':
      return classifyLetter(facts);
    case 'arrow':
      return withPay(classifyChoice(facts), /^(?:radio|slider|combobox|listbox)$/.test(role) && !isSent(facts));
    default: {
      const act = none(`${action.replaceAll('_', ' ')}${key && ` ${key}`} does not submit`);
      // Some pages go on as soon as they have the file.
      return withPay(act, action === 'upload' && (code === 'own' || role === 'button'));
    }
  }
}

function withPay(verdict: StepVerdict, pays?: boolean): Act {
  return { ...verdict, pays };
}

function pressed(facts: StepFacts): Act {
  return withPay(classifyPress(facts), mayPayThere(facts));
}

/** Nothing where the key presses nothing. */
function pressedBy(key: string, facts: StepFacts): Act | undefined {
  const isFrame = facts.role === frameRole;
  if (!isFrame && !isPressed(facts)) return undefined;
  const act = pressed(facts);
  return { ...act, reason: `${key} presses it: ${act.reason}`, pays: act.pays || isFrame };
}

function classifyEnter(facts: StepFacts): Act {
  const { role, name = '', nearbyText = '', inputType, inForm, focusEditable, defaultSubmitName: button = '' } = facts;
  const press = pressedBy('Enter', facts);
  if (press) return press;
  const words = normalizeLabel(`${name} ${nearbyText}`);
  const isSearch = role === 'searchbox' || inputType === 'search' || terms.search.test(words);
  const byField = fieldVerdict(words);
  const verdict = () => {
    if (isSearch && !money.pays.test(normalizeLabel(button))) return none('Enter in a search field');
    if (focusEditable) return byField ?? unclear('Enter in a multi-line field of unknown purpose');
    if (!inForm || (byField && facts.defaultSubmitName === undefined))
      return byField ?? none('Enter in a single-line field');
    const sent = classifyPress({ ...facts, role: 'button', inputType: 'submit', name: button });
    return { ...sent, reason: `Enter submits the form: ${sent.reason}` };
  };
  const isOnlySearch = role === 'searchbox' && !button;
  return withPay(verdict(), !isOnlySearch && !focusEditable && !(inForm && isPlainLabel(button)));
}

/** Most drop-downs are fields of a form that a button sends; some do at once what they say. Keys choose any of it. */
function classifyChoice(facts: StepFacts): StepVerdict {
  const { action, options = [], careful, defaultSubmitName } = facts;
  if (action !== 'select' && options.length === 0) return none('a key moves there');
  const chosen = action === 'select' ? (facts.chosen ?? []) : options.map(({ label }) => label);
  const labels = chosen.map((one) => options.find(({ value, label }) => value === one || label === one)?.label ?? one);
  for (const name of labels) {
    const label = normalizeLabel(name);
    const commands = isCommand(label) || (hasText(facts) && terms.send.test(label));
    const press = commands ? classifyPress({ ...facts, role: 'button', name }) : none('');
    if (press.kind !== 'none') return { ...press, reason: `choosing ${press.reason}` };
  }
  const actsAtOnce = careful && hasText(facts) && defaultSubmitName === undefined;
  return actsAtOnce ? unclear('a choice that no button sends, beside a text') : none('a choice does not submit');
}

/** What is typed or pressed in one line. In a dialog, the underlined letter of a button presses it. */
function classifyLetter(facts: StepFacts): Act {
  const { action, role = '', code, focusEditable, careful, options } = facts;
  const isWritten = focusEditable || /^(textbox|searchbox|combobox|spinbutton)$/.test(role);
  const letter = () => {
    if (options) return classifyChoice(facts);
    return isWritten || !careful ? none('a letter sends nothing there') : classifyCommand(facts);
  };
  const chooses = options && role === 'combobox' && !isSent(facts);
  const press = action === 'type' ? pressedBy('Space', facts) : undefined;
  const isCommand = careful && !isWritten && !options;
  return withPay(press ?? letter(), code === 'own' || role === 'button' || chooses || isCommand);
}

/** Outside of a text, pages take keys for commands. */
function classifyCommand(facts: StepFacts): StepVerdict {
  return holdsSomething(facts)
    ? unclear('the page may send what is written at these keys')
    : none('a key sends nothing');
}

/** Whether a key that nobody understands could send anything. */
function holdsSomething(facts: StepFacts): boolean {
  return hasText(facts) || hasText({ fields: shownFields(facts) }) || hasFiles(facts);
}

function fieldVerdict(words: string): StepVerdict | undefined {
  if (terms.postField.test(words)) return { kind: 'publish', reason: 'Enter in a comment or post field' };
  if (messageFieldWords.test(words)) return { kind: 'message', reason: 'Enter in a message field' };
  return undefined;
}

/** Whatever the button is called, the yes to "Pay 20 € now?" pays. */
function questionVerdict(asks = ''): StepVerdict | undefined {
  const words = normalizeLabel(asks);
  const says = (kind: StepVerdict['kind']) => ({ kind, reason: `says yes to "${words}"` });
  if (money.pays.test(words)) return says('money');
  if (money.checkout.test(words) || pricePattern.test(asks)) return mayCost(`says yes to "${words}"`);
  if (terms.postField.test(words) || terms.published.test(words)) return says('publish');
  return terms.sent.test(words) ? says('message') : undefined;
}

/** Many sites take a file as soon as it is chosen. */
function filesVerdict({ careful, files = [] }: StepFacts): StepVerdict | undefined {
  return careful && files.length > 0 ? unclear('the site gets the file') : undefined;
}
