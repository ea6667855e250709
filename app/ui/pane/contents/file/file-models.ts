import { savedFileCount } from '../../../data/files/saved-files.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { HeldModels } from '../held-models.ts';
import type { PathPlace } from '../path-place.ts';
import { pathPlaceOf, placeKey } from '../path-place.ts';
import { KeptEdit } from './kept-edit.ts';
import { TextFileModel } from './text-file-model.ts';

const models = new HeldModels<TextFileModel>((model) => model.keep());
const toCreate = new Set<string>();

export function holdTextFileModel(tab: PathPlace) {
  const place = pathPlaceOf(tab);
  return models.hold(placeKey(place), () => {
    const calls = {
      read: (since?: string) => rpc.call('files.readPath', { ...place, since }),
      write: (text: string, base?: string) =>
        rpc.call('files.writePath', { ...place, text, base }).finally(() => savedFileCount.value++),
    };
    const model = new TextFileModel(calls, new KeptEdit(place));
    if (toCreate.has(placeKey(place))) model.create();
    return model;
  });
}

/** While the file is missing, its pane shows an empty editor. */
export function markToCreate(place: PathPlace): void {
  toCreate.add(placeKey(place));
  models.get(placeKey(place))?.create();
}
