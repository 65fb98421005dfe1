/** The mission's board: the maestro keeps it, and executors write on the cards that they hold. */
import { isAbsolute } from 'node:path';
import { BoardCardType, SecurityFinding, SecurityGateStatus } from '@halvek/shared/domain/board';
import { BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import { count, text } from '@halvek/shared/schema';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail } from '../tool.ts';

const Title = z.string().min(1);
const CardOnly = z.object({ cardId: z.string() });

export const boardTools = (kit: ToolKit) => {
  const { state, guardMission, guardMaestroCard, guardPilotCard, guardCardAccess, boardActor } = kit;
  const { board } = state;

  return [
    defineTool({
      name: 'board_columns_set',
      title: 'Define the board columns',
      description:
        'Replaces the columns of the board. Each has a role: backlog, dev, sec_wait and sec_test (the security gate, which stands before QA), qa_wait, qa_test, bug or done. The role is read from the title where it is a usual one in English or Portuguese ("In development", "Waiting for QA", "Em teste", "Concluído"); for any other title pass the role. Roles drive the hand-offs: a card that enters qa_wait goes to a reviewer, one in sec_wait to the security agent, and one in bug back to its developer. A column whose title stays keeps its cards; those of removed columns move to the first new one.',
      input: z.object({
        missionId: z.string(),
        columns: z.array(z.union([Title, z.object({ title: Title, role: BoardColumnRole.nullish() })])).min(1),
      }),
      handler({ missionId, columns }, ctx) {
        guardMission(ctx, missionId);
        const created = board.boardColumnsSet(missionId, columns, boardActor(ctx));
        return {
          ok: true,
          columns: created.map(({ id, title, order, role }) => ({ columnId: id, title, order, role: role ?? null })),
        };
      },
    }),

    defineTool({
      name: 'board_card_create',
      title: 'Create a board card',
      description:
        'Adds a story, task or subtask at the end of a column; parentId nests it under a story or task. On a mission with a security agent, a card created in the done column goes to the security gate instead, and `warning` says so.',
      input: z.object({
        missionId: z.string(),
        columnId: z.string(),
        type: BoardCardType,
        title: Title,
        description: z
          .string()
          .optional()
          .describe(
            'The work, how it is accepted, and the paths of the files that it will probably change, tests and docs too',
          ),
        parentId: z.string().nullish(),
        assigneePaneId: z.string().nullish(),
      }),
      handler(input, ctx) {
        guardMission(ctx, input.missionId);
        const { card, warning } = board.boardCardCreateWithGate(input, boardActor(ctx));
        return {
          ok: true,
          cardId: card.id,
          columnId: card.columnId,
          order: card.order,
          ...(warning && { warning }),
        };
      },
    }),

    defineTool({
      name: 'board_card_update',
      title: 'Update a board card',
      description:
        "Changes a card; `note` adds a line to its activity. The maestro changes every field. An executor changes `description`, `docs` (Markdown: what it did and how that was validated) and `note`, only on cards assigned to its own pane. Files of evidence go through board_card_attach, not into `docs`. `securityGate` is the verdict of the security audit: only the security agent's pane writes it, on the card that it holds; the maestro may clear it with null, which sends the card through the gate again.",
      input: CardOnly.extend({
        title: z.string().optional(),
        description: z.string().optional(),
        docs: z.string().optional(),
        assigneePaneId: z.string().nullish(),
        parentId: z.string().nullish(),
        note: z.string().optional(),
        securityGate: z
          .object({ status: SecurityGateStatus, summary: z.string(), findings: z.array(SecurityFinding).default([]) })
          .nullish(),
      }),
      callers: 'both',
      handler({ cardId, ...patch }, ctx) {
        const { title, assigneePaneId, parentId, securityGate } = patch;
        if (ctx.paneId !== null) {
          if (title !== undefined || assigneePaneId !== undefined || parentId !== undefined) {
            return fail(
              'BOARD_FIELD_FORBIDDEN',
              'Executor panes can only update `description`, `docs`, and `note`. Title, assignee, and hierarchy belong to the maestro.',
            );
          }
          guardPilotCard(ctx, cardId, { securityGate: securityGate !== undefined });
        } else {
          guardMaestroCard(ctx, cardId);
          if (securityGate) {
            return fail(
              'SECURITY_GATE_FORBIDDEN',
              'The maestro cannot write a security verdict — only the security agent (agentId=security) can, from the pane the card is assigned to. Pass `securityGate: null` to clear the verdict and send the card back through the gate.',
            );
          }
        }
        return { ok: true, cardId, updatedAt: board.boardCardUpdate(cardId, patch, boardActor(ctx)).updatedAt };
      },
    }),

    defineTool({
      name: 'board_card_move',
      title: 'Move a board card',
      description:
        'Moves a card to a column, last unless `order` is given. Entering a column may hand the card over, and `handoff` then says to whom: waiting for QA to the reviewer with the fewest cards, waiting for security to the security agent, bug back to the developer who delivered it. On a mission with a security agent, a card without an approved verdict that heads for QA, testing or done is sent to the security gate instead: a redirect, never a refusal. A board without a column for that gate lets the card through with a warning. An executor moves only cards assigned to its own pane. `note` adds a line to its activity. Moving a card is NOT a report: executors call agent_report after it.',
      input: CardOnly.extend({ columnId: z.string(), order: count().optional(), note: z.string().optional() }),
      callers: 'both',
      handler({ cardId, columnId, order, note }, ctx) {
        guardCardAccess(ctx, cardId);
        board.requireBoardColumn(board.requireBoardCard(cardId).missionId, columnId); // before the note is written
        if (note) board.boardCardUpdate(cardId, { note }, boardActor(ctx));
        const { card, handoff } = board.boardCardMoveWithHandoff(cardId, columnId, order, boardActor(ctx));
        const moved = {
          ok: true,
          cardId,
          columnId: card.columnId,
          order: card.order,
          assigneePaneId: card.assigneePaneId,
        };
        if (!handoff) return moved;
        const { warning, reviewerLoad, securityLoad, ...to } = handoff;
        const advice =
          ctx.paneId === null ? '' : " What your tools can't do of this, the maestro does: name it in agent_report.";
        return { ...moved, handoff: to, reviewerLoad, securityLoad, ...(warning && { warning: warning + advice }) };
      },
    }),

    defineTool({
      name: 'board_card_attach',
      title: 'Attach evidence to a board card',
      description:
        'Attaches a file as evidence of a test or a delivery: a screenshot, a log, a report. The file is copied, so the original may go. Images (PNG, JPEG, WebP, GIF, SVG) are shown on the board, others by their title. At most 10 MB a file. An executor attaches only to cards assigned to its own pane.',
      input: CardOnly.extend({
        path: z.string().describe('Absolute path of the file'),
        title: z.string().optional(),
      }),
      callers: 'both',
      async handler({ cardId, path, title }, ctx) {
        guardCardAccess(ctx, cardId);
        if (!isAbsolute(path)) {
          // A relative path would count from the app's own folder, not from the agent's.
          return fail(
            'ATTACH_NOT_FOUND',
            `File "${path}" does not exist or is not readable — pass the absolute path of an existing file.`,
          );
        }
        const attachment = await board.boardCardAttach(cardId, path, title, boardActor(ctx));
        return { ok: true, attachmentId: attachment.id, path: attachment.path };
      },
    }),

    defineTool({
      name: 'board_card_ask',
      title: 'Ask the client questions on a card',
      description:
        'Puts questions for the client on a card; the user is notified, and hears of them when the voice is on. Each answer reaches the maestro as a [USER MESSAGE DURING MISSION] with the card, the question and the answer. An executor asks only on cards assigned to its own pane.',
      input: CardOnly.extend({ questions: z.array(text(1, 1000)).min(1).max(10) }),
      callers: 'both',
      handler({ cardId, questions }, ctx) {
        guardCardAccess(ctx, cardId);
        const asked = board.boardCardAsk(cardId, questions, boardActor(ctx));
        return {
          ok: true,
          cardId,
          questions: asked.map(({ id, text: question, status }) => ({ questionId: id, text: question, status })),
          hint: 'The answers arrive as [USER MESSAGE DURING MISSION] (maestro) — executors: keep going with what does not depend on them, or agent_report blocked if you cannot.',
        };
      },
    }),

    defineTool({
      name: 'board_card_delete',
      title: 'Delete a board card',
      description: 'Deletes a card with all cards under it and their evidence.',
      input: CardOnly,
      destructive: true,
      async handler({ cardId }, ctx) {
        guardMaestroCard(ctx, cardId);
        return { ok: true, removed: await board.boardCardDelete(cardId) };
      },
    }),

    defineTool({
      name: 'board_read',
      title: 'Read the mission board',
      description:
        'The whole board: columns with their roles (backlog, dev, sec_wait, sec_test, qa_wait, qa_test, bug, done), how many cards each reviewer and each security pane holds, and every card with its documents, activity and questions. Executors: your cards are those whose assigneePaneId is your pane. Move a card when you start and when you deliver it, and call agent_report when it is done, failed or blocked: it is the only way to be sure that the maestro hears you.',
      input: z.object({ missionId: z.string().optional().describe('Ignored for executors') }),
      callers: 'both',
      halvek: true,
      handler({ missionId: named }, ctx) {
        const missionId = kit.boardMissionFor(ctx, named);
        guardMission(ctx, missionId);
        const { boardColumns, boardCards } = state.get();
        return {
          ok: true,
          missionId,
          columns: boardColumns
            .filter((column) => column.missionId === missionId)
            .toSorted((a, b) => a.order - b.order)
            .map((column) => ({
              columnId: column.id,
              title: column.title,
              order: column.order,
              role: columnRole(column),
            })),
          reviewerLoad: board.boardReviewerLoad(missionId),
          securityLoad: board.boardSecurityLoad(missionId),
          cards: boardCards
            .filter((card) => card.missionId === missionId)
            .toSorted((a, b) => a.order - b.order)
            .map((card) => ({
              cardId: card.id,
              columnId: card.columnId,
              parentId: card.parentId,
              type: card.type,
              title: card.title,
              description: card.description,
              assigneePaneId: card.assigneePaneId,
              previousAssigneePaneId: card.previousAssigneePaneId ?? null,
              qaOrphanedAt: card.qaOrphanedAt ?? null,
              securityGate: card.securityGate,
              questions: card.questions,
              docs: card.docs,
              activity: card.activity.map(({ at, actor, message }) => ({ at, actor, message })),
              attachments: card.attachments.map(({ id, title, mimeType, at, addedBy }) => ({
                id,
                title,
                mimeType,
                at,
                addedBy,
              })),
              order: card.order,
            })),
        };
      },
    }),
  ];
};
