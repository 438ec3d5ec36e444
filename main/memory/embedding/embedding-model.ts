/** The model's name, which is also its folder among the fetched models. */
export const EMBEDDING_MODEL = 'Xenova/all-MiniLM-L6-v2'
