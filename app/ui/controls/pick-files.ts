interface FileChoice {
  accept?: string;
  multiple?: boolean;
  /** On a phone, the camera opens in the chooser's place. */
  capture?: 'environment' | 'user';
}

/** The system's file chooser; no files when it is cancelled. */
export function pickFiles(choice: FileChoice): Promise<File[]> {
  const input = Object.assign(document.createElement('input'), { type: 'file', hidden: true }, choice);
  // Safari forgets an input that is not in the page while its chooser is open.
  document.body.append(input);
  return new Promise((resolve) => {
    input.onchange = input.oncancel = () => {
      resolve([...(input.files ?? [])]);
      input.remove();
    };
    input.click();
  });
}
