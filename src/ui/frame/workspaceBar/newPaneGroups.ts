import { paneDefaultModelFor } from '@halvek/adapters/specs';
import { type AdapterId, VendorAdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { EVU_PANE_MODEL, type ModelOption } from '@halvek/shared/domain/modelCatalog';

/** The program and model chosen for a new pane. */
export interface NewPanePick {
  adapter: AdapterId;
  model?: string;
}

/** A program on offer, with its models. */
export interface NewPaneGroup {
  adapter: AdapterId;
  models: ModelOption[];
  defaultModel: string;
}

export const AGENT_ADAPTERS = VendorAdapterId.options;

/** The programs that can start at once. */
export const newPaneGroups = (clis: readonly CliInfo[], models: readonly ModelOption[]): NewPaneGroup[] => {
  const group = (adapter: AdapterId, defaultModel: string): NewPaneGroup => ({
    adapter,
    models: models.filter((model) => model.adapter === adapter),
    defaultModel,
  });
  const isReady = ({ adapter }: NewPaneGroup) => clis.some((cli) => cli.adapter === adapter && isCliUsable(cli));
  return [
    ...AGENT_ADAPTERS.map((adapter) => group(adapter, paneDefaultModelFor(adapter))),
    group('evu', EVU_PANE_MODEL),
  ].filter((offer) => offer.models.length > 0 && isReady(offer));
};
