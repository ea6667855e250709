import type { BrowserContextOptions, Page } from 'playwright-core';
import { expect } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { seriousProblems } from './accessibility.ts';
import { newProfile, signInAddress } from './browser.ts';
import { FaultyLink } from './faulty-link.ts';

/** The tasks page, as the person sees it. */
export class TasksView {
  constructor(readonly page: Page) {}

  get field() {
    return this.page.getByRole('textbox', { name: 'New task' });
  }

  section(name: string) {
    return this.page.getByRole('region', { name, exact: true });
  }

  button(name: string | RegExp) {
    return this.page.getByRole('button', { name, exact: true });
  }

  menuItem(name: string | RegExp) {
    return this.page.getByRole('menuitem', { name });
  }

  row(title: string) {
    return this.page.locator('.task-row button:has(> .title)', { hasText: title });
  }

  /** Waits until the task's row stands in these sections, and in no other. */
  standsIn(title: string, ...sections: string[]): Promise<void> {
    const around = () => this.row(title).evaluateAll((rows) => rows.map((row) => row.closest('section')?.ariaLabel));
    return expect.poll(around).toEqual(sections);
  }

  /** On a phone the list and the calendar take turns. */
  async show(view: 'Tasks' | 'Calendar'): Promise<void> {
    if (this.page.viewportSize()!.width < 720) await this.page.getByRole('radio', { name: view }).click();
  }

  async looksRight(): Promise<void> {
    expect(await seriousProblems(this.page)).toEqual([]);
  }
}

/** A zone in which it is about nine in the morning, so that no test meets midnight. */
export function morningZone(): string {
  const behind = ((new Date().getUTCHours() - 9 + 36) % 24) - 12;
  return `Etc/GMT${behind < 0 ? '' : '+'}${behind}`;
}

export async function openTasks(runtime: RuntimeProcess, screen: BrowserContextOptions, token = runtime.token) {
  const zone = morningZone();
  await runtime.call('settings.update', { onboarding: { step: 'done' }, profile: { timezone: zone } });
  const profile = await newProfile({ ...screen, timezoneId: zone });
  const link = await FaultyLink.into(profile);
  const page = await profile.newPage();
  await page.goto(signInAddress({ url: runtime.url, token }, '/tasks'));
  const view = new TasksView(page);
  await view.button(/^Done today \(/).waitFor();
  return { page, link, view, zone };
}
