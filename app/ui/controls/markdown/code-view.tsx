import './code-view.css';
import { CopyButton } from '../copy-button.tsx';

export function CodeView({ code, lang }: { code: string; lang?: string }) {
  return (
    <div class="code-view" dir="ltr">
      <header>
        <span class="ellipsis">{lang}</span>
        <CopyButton text={code} />
      </header>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: long lines are scrolled by the keyboard too. */}
      <pre tabIndex={0}>
        <code>{code}</code>
      </pre>
    </div>
  );
}
