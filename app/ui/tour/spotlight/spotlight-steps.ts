import type { WindowRect } from './place-tip-bubble.ts';

export interface SpotlightStep {
  selector: string;
  /** The control must contain this text. */
  text?: string;
  title: string;
  body: string;
}

export const sendButton = '.composer .send';

const spotlightSteps: SpotlightStep[] = [
  {
    selector: '[data-cell="feedback"]',
    title: 'Feedback',
    body: 'Something odd, or an idea? Press the megaphone – talk or mark the screen. It goes straight to the people who build Tamsel.',
  },
  {
    selector: '[data-cell="call"]',
    title: 'Talk',
    body: 'Talk with your agent by voice. It can also ring you when something needs you.',
  },
  {
    selector: '[data-cell="workspace"]',
    title: 'Side pane',
    body: 'Notes, media and files in tabs. Your agents work in the same tabs.',
  },
  {
    selector: '.composer [aria-label="Add"]',
    title: 'Add',
    body: 'Add files, hand over a secret, or make your message a task.',
  },
  {
    selector: sendButton,
    title: 'Send options',
    body: 'Right-click Send (or press and hold) to send it as important, silently or at a set time.',
  },
  {
    selector: '[data-notice] button',
    text: 'Security settings',
    title: 'Secure mode',
    body: 'Your team works freely in its own folders; for most other things the app asks you first. Choose what is open in Settings › Security.',
  },
];

export function findStepTarget({ selector, text = '' }: SpotlightStep): Element | undefined {
  return [...document.querySelectorAll(selector)].find((control) => {
    const { width, height } = control.getBoundingClientRect();
    return (
      width > 0 &&
      height > 0 &&
      !control.closest('.spotlight, [aria-hidden="true"]') &&
      control.textContent?.includes(text)
    );
  });
}

export function presentSteps(): SpotlightStep[] {
  return spotlightSteps.filter(findStepTarget);
}

/** What is in sight of the open chat's last message. */
export function lastMessageRect(): WindowRect | undefined {
  const list = document.querySelector('.message-scroller');
  const message = [...(list?.querySelectorAll('[data-message-id]') ?? [])].at(-1)?.getBoundingClientRect();
  if (!list || !message) return undefined;
  const area = list.getBoundingClientRect();
  const top = Math.max(message.top, area.top);
  const height = Math.min(message.bottom, area.bottom) - top;
  return height > 0 ? { left: message.left, top, width: message.width, height } : undefined;
}
