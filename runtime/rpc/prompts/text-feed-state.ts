import type { TextFeedState } from '../../../common/records/text-entry.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

export const getTextFeed: Handler<'texts.feed'> = (_, { services }) => textFeedState(services);

export const checkTextFeed: Handler<'texts.check'> = async (_, { services }) => {
  await services.texts.refresh('manual', { force: true });
  return textFeedState(services);
};

function textFeedState({ texts }: Services): TextFeedState {
  return { app: texts.appVersion, ...texts.status() };
}
