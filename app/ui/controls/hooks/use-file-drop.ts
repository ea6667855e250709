import { useState } from 'preact/hooks';
import { staysInside } from '../listen.ts';
import { showToast } from '../notices/toasts.ts';

/** Makes an element take dropped and pasted files. */
export function useFileDrop(onFiles: (files: File[], on: Element | null) => unknown) {
  const [over, setOver] = useState(false);

  function take(event: Event, data: DataTransfer | null): void {
    setOver(false);
    if (!data?.files.length) return;
    event.preventDefault();
    const entries = [...data.items].map((item) => item.webkitGetAsEntry());
    const folders = entries.flatMap((entry) => (entry?.isDirectory ? entry.name : []));
    if (folders.length > 0) {
      const body = 'Write its path in your message, or pack it into a ZIP file.';
      showToast({ title: `The folder ${folders[0]} cannot be attached`, body, tone: 'error' });
    }
    const files = [...data.files].filter(({ name }) => !folders.includes(name));
    if (files.length > 0) onFiles(files, event.target instanceof Element ? event.target : null);
  }

  const handlers = {
    onDragOver(event: DragEvent): void {
      if (!event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave: (event: DragEvent) => setOver((before) => before && staysInside(event)),
    onDrop: (event: DragEvent) => take(event, event.dataTransfer),
    onPaste: (event: ClipboardEvent) => take(event, event.clipboardData),
  };
  return { over, handlers };
}
