/** Films are received and sent in larger pieces than usual: most of the work is done once a piece. */
export const LARGE_PIECE = 262_144
