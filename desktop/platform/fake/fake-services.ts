import type { DesktopServices, MenuEntry } from '../services.ts';

type Question = Parameters<DesktopServices['dialogs']['ask']>[0];

/** What every desktop has. */
export class FakeServices implements DesktopServices {
  readonly opened: string[] = [];
  readonly asked: Question[] = [];
  /** What the person says to the next questions: the labels of buttons, or the paths that are chosen. */
  readonly answers: string[] = [];

  readonly opener = {
    link: async (address: string) => void this.opened.push(address),
    path: async (path: string) => void this.opened.push(path),
  };

  readonly dialogs = {
    ask: async (question: Question) => {
      this.asked.push(question);
      const pressed = question.buttons.indexOf(this.answers.shift() ?? '');
      return pressed < 0 ? question.cancel : pressed;
    },
    choose: async () => this.answers.splice(0),
  };

  readonly power = { onEvent: () => () => {} };

  readonly clipboard = { write: async () => {} };

  beep(): void {}
}

/** A tray that the person sees. */
export class FakeTray {
  text = '';
  menu: MenuEntry[] = [];
  isShown = false;
  click = () => {};

  show(_icon: string, onClick: () => void): void {
    this.isShown = true;
    this.click = onClick;
  }

  setText(text: string): void {
    this.text = text;
  }

  setMenu(entries: MenuEntry[]): void {
    this.menu = entries;
  }

  hide(): void {
    this.isShown = false;
  }

  async isSeen(): Promise<boolean> {
    return this.isShown;
  }

  choose(label: string): void {
    const entry = this.menu.find((known) => known !== 'line' && known.label === label);
    if (!entry || entry === 'line') throw new Error(`The menu has no ${label}.`);
    entry.run?.();
  }
}
