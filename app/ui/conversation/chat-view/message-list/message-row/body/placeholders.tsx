import { Icon } from '../../../../../controls/icon.tsx';
import type { IconName } from '../../../../../controls/icon-names.ts';
import { CodeView } from '../../../../../controls/markdown/code-view.tsx';

interface SourceFallbackProps {
  icon: IconName;
  label: string;
  note?: string;
  source: string;
  lang: string;
}

/** A label that shows and hides the source behind it. */
export function SourceFallback({ icon, label, note, source, lang }: SourceFallbackProps) {
  return (
    <details class="placeholder">
      <summary>
        <Icon name={icon} />
        <span>
          {label}
          {note && <small>{note}</small>}
        </span>
        <Icon name="caret-down" size={12} />
      </summary>
      <CodeView code={source} lang={lang} />
    </details>
  );
}

export function Skeleton({ label }: { label: string }) {
  return (
    <p class="placeholder preparing" aria-busy="true">
      Preparing {label}…
    </p>
  );
}
