import type { ComponentChildren } from 'preact';
import { EmptyState, Loading } from '../controls/empty-state.tsx';
import { SettingsRow } from '../controls/layout/settings-row.tsx';

interface ListStateProps {
  loading: boolean;
  error?: string | undefined;
  empty?: boolean;
  /** What an empty list says. */
  children?: ComponentChildren;
}

/** Stands where the rows of a list would be, as long as there are none to show. */
export function ListState({ loading, error, empty, children }: ListStateProps) {
  if (error) return <SettingsRow label="Unavailable" hint={error} />;
  if (loading) return <Loading />;
  return empty && children ? <EmptyState>{children}</EmptyState> : null;
}
