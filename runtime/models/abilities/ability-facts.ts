import { attempt } from '../../../common/attempt.ts';
import { isPaidAccount } from '../../../common/models/accounts/billing-class.ts';
import type { LocalSpeechModel } from '../../../common/models/local-speech-models.ts';
import { loginMediaLabel } from '../../../common/models/login-media-options.ts';
import { downloadMb } from '../../../common/models/model-download.ts';
import { effectiveRouting } from '../../../common/models/routing-choice.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { cleanName } from '../../../common/text/clean-name.ts';
import { hostDecodesAudio } from '../../media/audio/audio-kind.ts';
import { leadingLogin } from '../../media/hearing/stt-ways.ts';
import type { GenerationKind } from '../../media/making/generation-kinds.ts';
import { generationRoutes } from '../../media/making/routes/generation-routes.ts';
import { mediaRoute } from '../../media/making/routes/media-route.ts';
import type { Services } from '../../services.ts';
import { listenOptions } from '../helper-calls/listen-options.ts';
import { accountAccess } from '../routing/pool/account-access.ts';
import { localVoiceOffer } from '../uses/local-speech-offers.ts';

interface LocalModel {
  id: string;
  label: string;
  sizeMb?: number;
}

/** How a kind of media is made now: by a named model or login, by the local voice, or not at all. */
export type Maker = { source: string } | { localVoice: { downloaded: boolean; offer?: LocalModel } } | 'off';

/** What is absent is not there, or could not be read. A source reads "<model> · <via>". */
export interface AbilityFacts {
  /** The local speech engine runs on this PC. */
  engine?: boolean;
  /** The local speech-to-text model that is chosen and downloaded, another downloaded one, and one to download. */
  stt?: LocalModel;
  sttInstalled?: LocalModel;
  sttRecommended?: LocalModel;
  sttService?: string;
  sttLogin?: string;
  hostDecodes?: boolean;
  hostFrames?: boolean;
  listener?: string;
  /** The sound-tagging model is downloaded. */
  tagger?: boolean;
  vision?: string;
  web?: boolean;
  pc?: boolean;
  make: Partial<Record<GenerationKind, Maker>>;
}

export function abilityFacts(services: Services, platform: NodeJS.Platform): AbilityFacts {
  const { catalog, tools } = services;
  const sees = ({ caps, functions }: CatalogModel) => caps.vision === true && !functions?.length;
  const made = (kind: GenerationKind) => attempt(() => makerOf(services, kind));
  const listener = attempt(() => firstSource(services, listenOptions(services).models));
  return {
    ...attempt(() => localSpeechFacts(services)),
    sttService: attempt(() => sttServiceSource(services)),
    sttLogin: attempt(() => sttLoginSource(services, listener !== undefined)),
    hostDecodes: hostDecodesAudio(services),
    hostFrames: !!services.host.media?.keyframes,
    listener,
    vision: attempt(() => firstSource(services, catalog.index().available.filter(sees))),
    web: !!tools.get('browser.open'),
    pc: !!tools.get('computer.screenshot') && platform === 'win32',
    make: {
      speech: made('speech'),
      image: made('image'),
      music: made('music'),
      sound: made('sound'),
      video: made('video'),
    },
  };
}

function localSpeechFacts({ localSpeech }: Services): Partial<AbilityFacts> {
  const offers = localSpeech.offers().filter(({ purpose }) => purpose === 'stt');
  const brief = (model?: LocalSpeechModel) => model && { id: model.id, label: model.label, sizeMb: downloadMb(model) };
  const chosen = localSpeech.sttModel();
  return {
    engine: localSpeech.runsHere(),
    stt: brief(chosen),
    sttInstalled: chosen ? undefined : brief(offers.find(({ installed }) => installed)),
    sttRecommended: brief(offers.find(({ recommended, installed }) => recommended && !installed)),
    tagger: localSpeech.tagger.installed,
  };
}

/** The first model with an account that costs nothing extra, else the first with any. */
export function firstUsable(services: Services, models: CatalogModel[]) {
  const access = accountAccess(services);
  const pairs = models.flatMap((model) => access.healthy(model).map((account) => ({ model, account })));
  return pairs.find(({ account }) => !isPaidAccount(account)) ?? pairs[0];
}

function firstSource(services: Services, models: CatalogModel[]): string | undefined {
  const pair = firstUsable(services, models);
  return pair && sourceOf(pair.model, pair.account);
}

function sttServiceSource(services: Services): string | undefined {
  const { choice } = mediaRoute(services, 'stt');
  if (!choice) return undefined;
  const [model, account] = [services.catalog.get(choice.modelId), services.accounts.get(choice.accountId)];
  return model && account ? sourceOf(model, account) : `${choice.model} · ${choice.provider}`;
}

function sttLoginSource(services: Services, hasListener: boolean): string | undefined {
  const way = leadingLogin(services, hasListener);
  return way && loginMediaLabel(way.login);
}

function sourceOf(model: CatalogModel, account: Account): string {
  return `${model.name} · ${cleanName(account.label, account.email)}`;
}

/** How a kind of media is made right now. */
function makerOf(services: Services, kind: GenerationKind): Maker | undefined {
  if (effectiveRouting(services.settings.get().routing, kind) === 'off') return 'off';
  const { first } = generationRoutes(services, kind);
  if (!first) return undefined;
  if (first.via === 'plan') return { source: loginMediaLabel(first.login) };
  if (first.via === 'model') {
    const { modelId, account } = first.target;
    return { source: `${services.catalog.get(modelId)?.name ?? modelId} · ${cleanName(account.label, account.email)}` };
  }
  const voice = localVoiceOffer(services);
  const offer = voice && { id: voice.id, label: voice.label, sizeMb: voice.downloadMb };
  return { localVoice: voice?.installed ? { downloaded: true } : { downloaded: false, offer } };
}
