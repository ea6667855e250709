/** For a text field: hears what is pasted or dragged into it, which may be somebody else's words. */
export function pastedWords(onWords: (words: string) => void) {
  const hear = (data: DataTransfer | null) => onWords(data?.getData('text') ?? '');
  return {
    onPaste: (event: ClipboardEvent) => hear(event.clipboardData),
    onDrop: (event: DragEvent) => hear(event.dataTransfer),
  };
}
