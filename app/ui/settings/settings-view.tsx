import { useEffect, useRef } from 'preact/hooks';
import { ErrorBoundary } from '../controls/error-boundary.tsx';
import { Page } from '../controls/layout/page.tsx';
import { Awaiting } from '../controls/lazy.tsx';
import { clearMatches, followMatches } from './search/row-matches.ts';
import { useSearchData } from './search/search-settings.ts';
import { settingsQuery } from './search/settings-query.ts';
import type { SettingsPage } from './settings-pages.ts';

export function SettingsView({ page }: { page: SettingsPage }) {
  const content = useRef<HTMLDivElement>(null);
  const Content = page.view.get();
  const query = settingsQuery.value;
  useSearchData(query);
  useEffect(() => (content.current ? followMatches(content.current, query) : undefined), [query, Content]);
  useEffect(() => clearMatches, [page]);

  if (!Content) return <Awaiting code={page.view} />;
  return (
    <Page key={page.id} content={content} section={page.id}>
      <ErrorBoundary>
        <Content />
      </ErrorBoundary>
    </Page>
  );
}
