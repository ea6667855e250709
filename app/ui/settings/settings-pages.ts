import { signal } from '@preact/signals';
import type { FunctionComponent } from 'preact';
import type { IconName } from '../controls/icon-names.ts';
import type { Lazy } from '../controls/lazy.tsx';
import { canCall } from '../foundation/link/session.ts';

export interface SettingsPage {
  id: string;
  title: string;
  icon: IconName;
  keywords: string[];
  /** The page is shown to those who may call all of these. */
  requires: Parameters<typeof canCall>[0][];
  view: Lazy<FunctionComponent>;
}

/** In the order of the list and of the palette. Settings are offered once a page stands here. */
export const settingsPages: SettingsPage[] = [];

export const settingsQuery = signal('');

export function allowedPages(): SettingsPage[] {
  return settingsPages.filter(({ requires }) => requires.every(canCall));
}

export function pageForSection(section: string | undefined): SettingsPage | undefined {
  const allowed = allowedPages();
  return allowed.find(({ id }) => id === section) ?? allowed[0];
}

/** The pages that hold every word of the query. `holdings` is further text by page id: what the page lists. */
export function searchSettings(
  query: string,
  pages = settingsPages,
  holdings: Record<string, string> = {},
): SettingsPage[] {
  const words = query.toLowerCase().split(/\s+/);
  return pages.filter(({ id, title, keywords }) => {
    const text = [title, ...keywords, holdings[id]].join(' ').toLowerCase();
    return words.every((word) => text.includes(word));
  });
}
