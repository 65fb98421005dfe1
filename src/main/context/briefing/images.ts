/** Whether a briefing tells its agent how to make a picture. */
import { adviceWithin } from '../../common/adviceWithin.ts';
import { paragraphs } from './sections.ts';

const IMAGES_SECTION_TEXT = `This task likely needs a NEW image (photo, illustration, icon, banner) as part of its deliverable.
The \`generate_image\` tool (Evu MCP) creates one with an image-capable CLI on this machine (20-60 s):
describe what the image must look like and what it is for (\`purpose\`), and pass your card id as \`cardId\`
so the image is attached to your card as delivery evidence. Do not choose a model yourself.
If it fails with image/no-capable-cli, do not retry: say so in your card notes.`;

const CARD_CAPABILITY = 'a coding agent working on one card of a mission board';

export interface ImageAsk {
  capableModels: () => Promise<unknown[]>;
  /** True only for a sure yes of the decision service. */
  wantsImage: (question: { userText: string; botCapability: string }, signal: AbortSignal) => Promise<boolean>;
  waitMs: number;
}

/** Never fails, and holds a prompt back no longer than the wait. */
export const resolveImagesSection = async (
  { title, description }: { title: string; description: string },
  { capableModels, wantsImage, waitMs }: ImageAsk,
): Promise<string | undefined> => {
  const userText = paragraphs(title.trim(), description.trim());
  if (!userText) return undefined;
  const ask = async (late: AbortSignal) => {
    const canDraw = (await capableModels()).length > 0 && !late.aborted;
    return canDraw && (await wantsImage({ userText, botCapability: CARD_CAPABILITY }, late)) ? IMAGES_SECTION_TEXT : '';
  };
  return (await adviceWithin(waitMs, ask)) || undefined;
};
