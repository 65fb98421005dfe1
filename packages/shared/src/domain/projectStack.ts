import { z } from 'zod';

const layer = () => z.array(z.string()).default(() => []);

/** The technology that the user declared for a project. */
export const ProjectStack = z.object({
  backend: layer(),
  frontend: layer(),
  mobile: layer(),
  infra: layer(),
  other: layer(),
});
export type ProjectStack = z.infer<typeof ProjectStack>;

export const emptyStack = (): ProjectStack => ProjectStack.parse({});

const declaredLayers = (stack: ProjectStack) => ProjectStack.keyof().options.filter((name) => stack[name].length > 0);

export const hasDeclaredStack = (stack: ProjectStack): boolean => declaredLayers(stack).length > 0;

/** The block that tells an agent about the declared technology; it is appended to a prompt. */
export const formatStack = (stack: ProjectStack): string =>
  hasDeclaredStack(stack)
    ? [
        '',
        '',
        '[DECLARED STACK]',
        "The user declared this project's technology below — treat it as ground truth unless direct inspection of the repository contradicts it:",
        ...declaredLayers(stack).map((name) => `- ${name}: ${stack[name].join(', ')}`),
        '',
      ].join('\n')
    : '';
