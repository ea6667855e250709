import { useState } from 'preact/hooks';

/** Makes an element take dropped and pasted files. */
export function useFileDrop(onFiles: (files: File[]) => unknown) {
  const [over, setOver] = useState(false);

  function take(event: Event, data: DataTransfer | null): void {
    setOver(false);
    if (!data?.files.length) return;
    event.preventDefault();
    onFiles([...data.files]);
  }

  const handlers = {
    onDragOver(event: DragEvent): void {
      if (!event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      setOver(true);
    },
    onDragLeave: () => setOver(false),
    onDrop: (event: DragEvent) => take(event, event.dataTransfer),
    onPaste: (event: ClipboardEvent) => take(event, event.clipboardData),
  };
  return { over, handlers };
}
