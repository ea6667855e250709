import { Centered, EmptyState } from '../controls/empty-state.tsx';
import { needsHttps, opensOverHttps } from '../foundation/link/needs-https.ts';
import type { SettingsPage } from './settings-pages.ts';

/** Stands where a text or a link has led to a page that this connection does not open. */
export function ClosedPage({ page }: { page: SettingsPage }) {
  const place = `Settings › ${page.title}`;
  return (
    <Centered>
      <EmptyState>
        {isHttpsPage(page) ? needsHttps(place) : `${place} is for the owner of the organisation.`}
      </EmptyState>
    </Centered>
  );
}

export function isHttpsPage({ requires }: SettingsPage): boolean {
  return requires.some(opensOverHttps);
}
