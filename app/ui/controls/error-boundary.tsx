import type { ComponentChildren } from 'preact';
import { useErrorBoundary } from 'preact/hooks';
import { Button } from './button.tsx';

interface ErrorBoundaryProps {
  fallback?(retry: () => void): ComponentChildren;
  children: ComponentChildren;
}

/** Keeps a failing part of a screen from taking the page down. */
export function ErrorBoundary({ fallback, children }: ErrorBoundaryProps) {
  const [error, retry] = useErrorBoundary((thrown) => console.error('[ui] render failed', thrown));
  if (!error) return <>{children}</>;
  if (fallback) return <>{fallback(retry)}</>;
  return (
    <p role="status">
      Couldn't display this part.{' '}
      <Button variant="ghost" onClick={retry}>
        Retry
      </Button>
    </p>
  );
}
