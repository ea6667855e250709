import { computed, signal } from '@preact/signals';

/** Something transient above the page, which a step back closes first. */
interface Layer {
  open(): boolean;
  close(): void;
}

const layers = signal<readonly Layer[]>([]);

export function registerLayer(layer: Layer): () => void {
  layers.value = [...layers.peek(), layer];
  return () => {
    layers.value = layers.peek().filter((other) => other !== layer);
  };
}

/** Read in a computation, it follows the panels that come and go. */
export function anyLayerOpen(): boolean {
  return layers.value.some((layer) => layer.open());
}

export function closeOpenLayers(): void {
  for (const layer of layers.peek()) if (layer.open()) layer.close();
}

interface OpenDialog {
  element: HTMLElement;
  close(): void;
}

const openDialogs = signal<OpenDialog[]>([]);

/** The modal dialog that the person is in; all else is inert. */
export const topDialog = computed(() => openDialogs.value.at(-1));

export function registerDialog(dialog: OpenDialog): () => void {
  openDialogs.value = [...openDialogs.peek(), dialog];
  return () => {
    openDialogs.value = openDialogs.peek().filter((other) => other !== dialog);
  };
}

/** Adds an entry to a list and gives the function that takes it out again. */
export function enlist<Entry>(list: Entry[], entry: Entry): () => void {
  list.push(entry);
  return () => {
    if (list.includes(entry)) list.splice(list.indexOf(entry), 1);
  };
}
