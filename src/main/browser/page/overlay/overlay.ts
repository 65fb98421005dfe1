import type { OverlayConfig } from '../contract.ts';
import type { description } from './description.ts';
import type { drawing } from './drawing.ts';
import type { picking } from './picking.ts';
import type { pins } from './pins.ts';

interface Parts {
  drawing: typeof drawing;
  description: typeof description;
  picking: typeof picking;
  pins: typeof pins;
}

/**
 * Lets the person pin comments to the page. Each goes to the main process as one line of the console. Nothing that the
 * page does reaches this code.
 */
export const overlay = (config: OverlayConfig, parts: Parts): true => {
  const apiSymbol = Symbol.for(config.apiKey);
  if (apiSymbol in globalThis) return true;
  const drawn = parts.drawing();
  const picks = parts.picking(drawn, parts.description(config), config.prefix);
  const api = { ...picks, ...parts.pins(drawn, picks) };
  Object.defineProperty(globalThis, apiSymbol, { value: api, configurable: true });
  return true;
};
