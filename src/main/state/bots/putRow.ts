/** Puts a row in the place of the one with its id, else at the end. */
export const putRow = <Row extends { id: string }>(rows: Row[], row: Row): void => {
  const index = rows.findIndex(({ id }) => id === row.id);
  if (index < 0) rows.push(row);
  else rows[index] = row;
};
