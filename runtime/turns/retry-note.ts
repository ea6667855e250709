const maxRetryNote = 200;

/** Whether a paragraph of a wake's note tells of an earlier failed turn: a newer such note replaces it. */
export function isRetryNote(text: string): boolean {
  return (
    text.length <= maxRetryNote &&
    /^My last (?:turn|attempt on this part).*[.!?…] I (?:continue|am running|run|check|start)/s.test(text)
  );
}
