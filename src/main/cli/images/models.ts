/** Which of the installed CLIs draws a picture. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { type ImageCapability, imageCapabilityOf } from '@halvek/shared/domain/image';
import type { ModelOption } from '@halvek/shared/domain/modelCatalog';
import { ImageError } from './imageError.ts';

export interface CapableImageModel {
  modelId: string;
  adapter: AdapterId;
  label: string;
  tier: ModelOption['tier'];
  status: ImageCapability['status'];
}

/** The models of the CLIs that are ready, those that are known to work first. */
export const capableModels = (clis: readonly CliInfo[], models: readonly ModelOption[]): CapableImageModel[] => {
  const usable = new Set(clis.filter(isCliUsable).map(({ adapter }) => adapter));
  return models
    .flatMap(({ id: modelId, adapter, label, tier }) => {
      const capability = imageCapabilityOf(adapter);
      return capability && usable.has(adapter) ? [{ modelId, adapter, label, tier, status: capability.status }] : [];
    })
    .toSorted((a, b) => Number(b.status === 'verified') - Number(a.status === 'verified'));
};

/** One model for each CLI. The picture comes from the CLI's tool, so its cheapest model will do. */
export const representatives = (models: readonly CapableImageModel[]): CapableImageModel[] =>
  [...Map.groupBy(models, ({ adapter }) => adapter).values()].map(
    (same) => same.find(({ tier }) => tier === 'fast') ?? same[0]!,
  );

/** Fails for a model that someone named and that cannot make images here. */
export const requireCapable = (
  modelId: string,
  capable: readonly CapableImageModel[],
  models: readonly ModelOption[],
): CapableImageModel => {
  const found = capable.find((model) => model.modelId === modelId);
  if (found) return found;
  const adapter = models.find(({ id }) => id === modelId)?.adapter ?? null;
  if (!imageCapabilityOf(adapter)) {
    throw new ImageError('image/model-not-capable', `model "${modelId}" cannot generate images`);
  }
  throw new ImageError('image/no-capable-cli', `the ${adapter} CLI is not installed or not signed in`);
};
