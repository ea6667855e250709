import { useEffect, useState } from 'preact/hooks';
import { IconButton } from './button.tsx';
import { writeClipboard } from './clipboard.ts';
import { toastError } from './notices/toasts.ts';

const copiedMs = 1500;

interface CopyButtonProps {
  text: string;
  label?: string;
  failureTitle?: string;
}

export function CopyButton({ text, label = 'Copy', failureTitle = 'Could not copy' }: CopyButtonProps) {
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    const timer = copied ? setTimeout(() => setCopied(false), copiedMs) : undefined;
    return () => clearTimeout(timer);
  }, [copied]);

  async function copy(event: Event): Promise<void> {
    event.stopPropagation();
    try {
      await writeClipboard(text);
      setCopied(true);
    } catch (error) {
      toastError(error, failureTitle);
    }
  }

  const look = copied ? ({ icon: 'check', label: 'Copied' } as const) : ({ icon: 'copy', label } as const);
  return <IconButton size="small" iconSize={14} onClick={copy} {...look} />;
}
