import './copy-box.css';
import { CopyButton } from './copy-button.tsx';

/** An address, a code or a command that the person takes elsewhere. */
export function CopyBox({ text, label }: { text: string; label?: string }) {
  return (
    <div class="copy-box">
      <code>{text}</code>
      <CopyButton text={text} label={label} />
    </div>
  );
}
