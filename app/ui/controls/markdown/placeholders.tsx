import { Icon } from '../icon.tsx';
import { CodeView } from './code-view.tsx';
import './placeholders.css';

interface SourceFallbackProps {
  label?: string;
  source: string;
  lang: string;
}

/** Says that something cannot be drawn, and shows and hides its source. */
export function SourceFallback({ label = "Couldn't display", source, lang }: SourceFallbackProps) {
  return (
    <details class="placeholder">
      <summary>
        <Icon name="warning-circle" />
        <span>{label}</span>
        <Icon name="caret-down" size={12} />
      </summary>
      <CodeView code={source} lang={lang} />
    </details>
  );
}

export function BlockSkeleton({ label }: { label: string }) {
  return (
    <p class="placeholder preparing" aria-busy="true">
      Preparing {label}…
    </p>
  );
}
